import './pickers.css'
import { ChevronDown } from 'lucide-react'
import { useCallback, useRef, useState } from 'react'
import { activeShortcuts } from '../../../commands/app-shortcuts'
import { useOutsidePress } from '../../../controls/use-outside-press'
import { useTranslation } from '../../../i18n'
import { readModelRecency, recordModelUse } from '../../../model/agent-models/model-recency'
import { formatShortcut } from '../../../shortcuts'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import { whileShown } from '../../../store/shown/questions'
import type { ReportedModel } from '../../../store/shown/reported'
import type { AppStore } from '../../../store/store'
import { ModelList } from './model-list'

const close = () => useAppStore.getState().setModelPickerOpen(false)

/** The agent's model, and a list of those that it offers. */
export function ModelSelector({
  className = '',
  compact = false,
}: {
  className?: string
  compact?: boolean
}) {
  const { t } = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  const isOpen = useAppStore((state) => state.modelPickerOpen)
  const label = useAppStore(modelLabel) ?? t('models.selector.selectModel')
  const hint = useShortcutHint()
  // A new load for each session: another agent may offer other models.
  const source = useAppStore(
    ({ activeWorkspace, activeSessionRuntimeId }) =>
      `${activeWorkspace?.id} ${activeSessionRuntimeId}`,
  )
  const [recency, setRecency] = useState(readModelRecency)
  useOutsidePress(root, isOpen, close)

  const choose = useCallback(async (model: ReportedModel, level: string | null) => {
    const { setModel, setThinkingLevel, requestComposerFocus } = useAppStore.getState()
    // What is typed while the agent changes its model is meant for the message.
    close()
    requestComposerFocus()
    const isShown = whileShown(useAppStore.getState)
    await setModel(model.provider, model.id)
    if (level !== null && isShown()) await setThinkingLevel(level)
    setRecency(recordModelUse(model))
  }, [])

  return (
    <div
      ref={root}
      className={`composer-picker model-selector ${compact ? 'model-selector-compact' : ''} ${className}`}
    >
      <button
        type="button"
        className="quiet"
        title={t('models.selector.currentModelTitle', { model: label, hint })}
        aria-label={`${t('models.selector.selectModel')}: ${label}`}
        aria-expanded={isOpen}
        onClick={() => useAppStore.getState().setModelPickerOpen(!isOpen)}
      >
        <span className="truncate">{label}</span>
        <ChevronDown className="composer-picker-chevron" />
      </button>
      {isOpen && <ModelList source={source} recency={recency} onChoose={choose} onClose={close} />}
    </div>
  )
}

function modelLabel({ sessionState, settings }: AppStore): string | null {
  const model = sessionState?.model
  if (typeof model?.name === 'string' && model.name) return model.name
  if (model) return fullName(model.provider, model.id)
  const { defaultProvider, defaultModel } = settings ?? {}
  return defaultModel ? fullName(defaultProvider, defaultModel) : null
}

const fullName = (provider: string | undefined | null, id: string) =>
  provider ? `${provider}/${id}` : id

function useShortcutHint(): string {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const binding = useAppStore((state) => activeShortcuts(state).modelSelector)
  if (!binding) return t('models.selector.selectModelCycleHint', { agent })
  const shortcut = formatShortcut(binding, window.vellDesktop.system.platform)
  return t('models.selector.selectModelWithShortcut', { agent, shortcut })
}
