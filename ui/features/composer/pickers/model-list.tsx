import './model-list.css'
import { ArrowLeft, ArrowRight, Check, LoaderCircle } from 'lucide-react'
import {
  type KeyboardEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { AgentModelRef } from '../../../../shared/types/agent'
import { focusBehindLayers } from '../../../controls/modal-focus'
import { MoreItems } from '../../../controls/more-items'
import { isPointerMovement } from '../../../controls/pointer-movement'
import { shownLine } from '../../../controls/shown-line'
import { useTranslation } from '../../../i18n'
import { type ModelRecency, sortModelsByRecency } from '../../../model/agent-models/model-recency'
import { matchesTokens } from '../../../model/agent-models/search-text'
import {
  FALLBACK_THINKING_LEVEL,
  stepThinkingLevel,
  thinkingLevels,
} from '../../../model/agent-models/thinking-levels'
import { isImeComposing } from '../../../shortcuts'
import { useAppStore } from '../../../store'
import type { ReportedModel } from '../../../store/shown/reported'
import { fitAbove } from '../popups/fit-above'

/** The search finds the others. */
const MAX_ROWS = 500

const isSameModel = (a: AgentModelRef | null | undefined, b: AgentModelRef | null | undefined) =>
  Boolean(a && b && a.id === b.id && a.provider === b.provider)

const nameOf = ({ name, id }: AgentModelRef & { name?: unknown }) =>
  typeof name === 'string' && name ? name : id

const placeOf = ({ provider, id }: AgentModelRef) => `${provider} · ${id}`

interface Props {
  /** The list is loaded anew whenever this changes. */
  source: string
  recency: ModelRecency
  /** The level is null unless one was set for this model. */
  onChoose: (model: ReportedModel, level: string | null) => void
  onClose: () => void
}

export function ModelList({ source, recency, onChoose, onClose }: Props) {
  const { t } = useTranslation()
  const listId = useId()
  const field = useRef<HTMLInputElement>(null)
  const currentModel = useAppStore((state) => state.sessionState?.model)
  const shownLevel = useAppStore(
    (state) => state.sessionState?.thinkingLevel ?? FALLBACK_THINKING_LEVEL,
  )
  const { models, isLoading, hasFailed } = useModels(source)
  const [query, setQuery] = useState('')
  const [draft, setDraft] = useState<{ model: ReportedModel; level: string } | null>(null)
  const matches = useMemo(
    () =>
      sortModelsByRecency(models, recency).filter((model) =>
        matchesTokens(query, [nameOf(model), model.id, model.provider]),
      ),
    [models, recency, query],
  )
  const found = useMemo(() => matches.slice(0, MAX_ROWS), [matches])
  const [highlight, setHighlight] = useHighlight(found)
  const highlighted = found[highlight]
  const levelOf = (model: ReportedModel | undefined) =>
    draft && isSameModel(draft.model, model) ? draft.level : null
  const optionId = (index: number) => `${listId}-${index}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each load
  useLayoutEffect(() => {
    setDraft(null)
    if (field.current) focusBehindLayers(field.current)
  }, [source])

  useEffect(() => {
    document.getElementById(`${listId}-${highlight}`)?.scrollIntoView({ block: 'nearest' })
  }, [listId, highlight])

  function choose(model: ReportedModel | undefined) {
    if (model && !isLoading) onChoose(model, levelOf(model))
  }

  function step(by: number) {
    if (found.length > 0) setHighlight((highlight + by + found.length) % found.length)
  }

  function stepLevel(step: number) {
    if (isLoading || !highlighted || useAppStore.getState().vellStatus !== 'running') return
    const level = levelOf(highlighted) ?? shownLevel
    setDraft({
      model: highlighted,
      level: stepThinkingLevel(thinkingLevels(highlighted), level, step),
    })
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isImeComposing(event.nativeEvent)) return
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event
    const isSideways = key === 'ArrowLeft' || key === 'ArrowRight'
    if (isSideways && (altKey || ctrlKey || metaKey || shiftKey)) return
    if (isSideways) stepLevel(key === 'ArrowRight' ? 1 : -1)
    else if (key === 'ArrowDown') step(1)
    else if (key === 'ArrowUp') step(-1)
    else if (key === 'Enter') {
      // Not with the key that opened the list.
      if (!event.repeat) choose(highlighted)
    } else if (key === 'Escape') {
      onClose()
      useAppStore.getState().requestComposerFocus()
    } else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div ref={fitAbove} className="composer-picker-popup model-list">
      {currentModel && (
        <div className="model-list-current">
          <span className="muted small">{t('models.selector.current')}</span>
          <ModelName model={currentModel} />
        </div>
      )}
      <input
        ref={field}
        type="text"
        role="combobox"
        aria-expanded="true"
        aria-controls={listId}
        aria-activedescendant={highlighted && optionId(highlight)}
        aria-label={t('models.selector.searchPlaceholder')}
        placeholder={t('models.selector.searchPlaceholder')}
        autoComplete="off"
        spellCheck={false}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="model-list-effort muted small" aria-live="polite">
        {highlighted && (
          <>
            {t('thinking.effortWithLevel', { level: levelOf(highlighted) ?? shownLevel })}
            <ArrowLeft />
            <ArrowRight />
          </>
        )}
      </div>
      <div
        id={listId}
        role="listbox"
        aria-label={t('models.selector.selectModel')}
        className="model-list-options"
      >
        {isLoading && (
          <p className="model-list-state muted" role="status">
            <LoaderCircle className="model-list-spinner spinning" />
            {t('common.loading')}
          </p>
        )}
        {hasFailed && (
          <p className="model-list-state muted" role="alert">
            {t('models.selector.loadFailed')}
          </p>
        )}
        {!isLoading && !hasFailed && found.length === 0 && (
          <p className="model-list-state muted">{t('models.selector.noModelsMatch')}</p>
        )}
        {found.map((model, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
          // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus
          <div
            key={`${model.provider}/${model.id}`}
            id={optionId(index)}
            role="option"
            aria-selected={index === highlight}
            aria-current={isSameModel(model, currentModel)}
            className="model-list-option"
            onMouseMove={(event) => isPointerMovement(event) && setHighlight(index)}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(model)}
          >
            <ModelName model={model} />
            {isSameModel(model, currentModel) && <Check />}
          </div>
        ))}
        <MoreItems count={matches.length - MAX_ROWS} />
      </div>
    </div>
  )
}

function ModelName({ model }: { model: AgentModelRef & { name?: unknown } }) {
  return (
    <span className="model-name">
      <span className="truncate">{shownLine(nameOf(model))}</span>
      <span className="truncate muted small">{shownLine(placeOf(model))}</span>
    </span>
  )
}

function useModels(source: string) {
  const loading = { models: [] as ReportedModel[], isLoading: true, hasFailed: false }
  const [list, setList] = useState(loading)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each source
  useEffect(() => {
    let isWanted = true
    const show = (loaded: Partial<typeof loading>) => {
      if (isWanted) setList({ ...loading, isLoading: false, ...loaded })
    }
    setList(loading)
    useAppStore
      .getState()
      .listModels()
      .then(
        (models) => show({ models }),
        () => show({ hasFailed: true }),
      )
    return () => {
      isWanted = false
    }
  }, [source])
  return list
}

/** Back at the first row whenever the rows change. */
function useHighlight(rows: unknown) {
  const [{ index, of }, set] = useState({ index: 0, of: rows })
  return [of === rows ? index : 0, (next: number) => set({ index: next, of: rows })] as const
}
