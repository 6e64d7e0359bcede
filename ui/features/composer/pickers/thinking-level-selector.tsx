import './pickers.css'
import { Check, ChevronDown, Zap } from 'lucide-react'
import { MoreItems } from '../../../controls/more-items'
import { shownLine } from '../../../controls/shown-line'
import { usePopover } from '../../../controls/use-popover'
import { useTranslation } from '../../../i18n'
import {
  FALLBACK_THINKING_LEVEL,
  thinkingLevels,
} from '../../../model/agent-models/thinking-levels'
import { useAppStore } from '../../../store'
import { fitAbove } from '../popups/fit-above'

/** Agents name them. */
const MAX_LEVELS = 50

/** How long the model thinks. An agent that doesn't run has nothing to set. */
export function ThinkingLevelSelector({ className = '' }: { className?: string }) {
  const isRunning = useAppStore((state) => state.vellStatus === 'running')
  return isRunning ? <Selector className={className} /> : null
}

function Selector({ className }: { className: string }) {
  const { t } = useTranslation()
  const { root, isOpen, open, close, closeToComposer } = usePopover()
  const model = useAppStore((state) => state.sessionState?.model)
  const shown = useAppStore((state) => state.sessionState?.thinkingLevel) ?? FALLBACK_THINKING_LEVEL
  const levels = thinkingLevels(model)
  const title = t('thinking.effortWithLevel', { level: shown })

  function choose(level: string) {
    void useAppStore.getState().setThinkingLevel(level)
    closeToComposer()
  }

  return (
    <div ref={root} className={`composer-picker thinking-selector ${className}`}>
      <button
        type="button"
        className="quiet"
        title={title}
        aria-label={title}
        aria-expanded={isOpen}
        onClick={isOpen ? close : open}
      >
        <Zap />
        <span className="truncate">{shown}</span>
        <ChevronDown className="composer-picker-chevron" />
      </button>
      {isOpen && (
        <div ref={fitAbove} className="composer-picker-popup menu">
          <div className="composer-picker-heading">{t('thinking.effort')}</div>
          {levels.slice(0, MAX_LEVELS).map((level, place) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: a model may name a level twice
              key={place}
              type="button"
              aria-current={level === shown}
              onClick={() => choose(level)}
            >
              <span>{shownLine(level)}</span>
              {level === shown && <Check />}
            </button>
          ))}
          <MoreItems count={levels.length - MAX_LEVELS} />
        </div>
      )}
    </div>
  )
}
