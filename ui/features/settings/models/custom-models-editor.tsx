import './models.css'
import { Plus, RotateCw, Save } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../../../shared/agent/engine'
import { useBusy } from '../../../controls/use-busy'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { generateId } from '../../../ids'
import {
  type CustomProviderRow,
  configToRows,
  rowsDiffer,
} from '../../../model/agent-models/models-config'
import { RichText } from '../../../rich-text'
import { useAppStore } from '../../../store'
import type { CustomModelsDraft } from '../../../store/settings/model-files'
import { restartAgent } from '../restart-agent'
import { useOwnSave } from '../use-own-save'
import { API_OPTIONS, ProviderCard } from './provider-card'

/** The unsaved edits of the shown file, else the file itself. */
function useDraft(): CustomModelsDraft | null {
  const location = useAppStore((state) => state.customModelsFile)
  const basis = useAppStore((state) => state.customModels)
  const draft = useAppStore((state) => location && state.customModelsDrafts[location.file])
  const read = useMemo(
    () => location && basis && { location, basis, rows: configToRows(basis) },
    [location, basis],
  )
  return draft ?? read
}

/** The providers and models that the user adds to the agent's own. */
export function CustomModelsEditor() {
  const { t } = useTranslation()
  const loadError = useAppStore((state) => state.customModelsError)
  const location = useAppStore((state) => state.customModelsFile)
  const { loadCustomModels } = useAppStore.getState()
  const draft = useDraft()

  useEffect(() => {
    void loadCustomModels()
  }, [loadCustomModels])

  if (loadError !== null) {
    const fileName = location?.name ?? t('customModels.defaultFileName')
    return (
      <div className="models-settings">
        <div role="alert" className="notice warning">
          <p>{t('customModels.loadError.message', { fileName })}</p>
          <p className="small">{loadError}</p>
        </div>
        <button type="button" onClick={loadCustomModels}>
          {t('common.retry')}
        </button>
      </div>
    )
  }
  if (!draft) return <p className="models-settings muted">{t('common.loading')}</p>
  return <ProviderList key={draft.location.file} draft={draft} />
}

/** What is wrong with the keys, which the file could not even hold. */
function keyProblems(rows: CustomProviderRow[]) {
  const keys = rows.map(({ key }) => key.trim())
  return [
    ...(keys.includes('') ? (['emptyKey'] as const) : []),
    ...(new Set(keys).size < keys.length ? (['duplicateKeys'] as const) : []),
  ]
}

const emptyProvider = (): CustomProviderRow => ({
  id: generateId(),
  key: '',
  baseUrl: '',
  api: API_OPTIONS[0],
  apiKey: '',
  models: [],
})

function ProviderList({ draft }: { draft: CustomModelsDraft }) {
  const { t } = useTranslation()
  const { rows, location } = draft
  const [errors, setErrors] = useState<string[]>([])
  const [isOutdated, setOutdated] = useState(false)
  const [wasSaved, setSaved] = useState(false)
  const { isBusy, run } = useBusy()
  const file = useAppStore((state) => state.customModels) ?? draft.basis
  const isEdited = useMemo(() => rowsDiffer(file, rows), [file, rows])
  const saveButton = useOwnSave('settings.sections.customModels', isEdited)
  const { editCustomModels, saveCustomModels, dropCustomModelsDraft, loadCustomModels } =
    useAppStore.getState()
  const engine = agentEngineLabel(location.engine) ?? DEFAULT_AGENT_ENGINE_LABEL

  const change = (next: CustomProviderRow[]) => {
    setSaved(false)
    editCustomModels({ ...draft, rows: next })
  }

  async function save() {
    const problems = keyProblems(rows)
    if (problems.length > 0) {
      setErrors(problems.map((problem) => t(`customModels.errors.${problem}`)))
      return
    }
    const answer = await saveCustomModels(draft).catch((error) => ({
      ok: false as const,
      errors: [formatIpcError(error)],
      isOutdated: false,
    }))
    setErrors(answer.ok ? [] : answer.errors)
    setOutdated(!answer.ok && answer.isOutdated === true)
    setSaved(answer.ok)
  }

  function discard() {
    dropCustomModelsDraft(location.file)
    setErrors([])
    setOutdated(false)
    void loadCustomModels()
  }

  return (
    <div className="models-settings">
      <p className="muted small">
        <RichText
          text="customModels.description"
          values={{ path: location.file, engine }}
          elements={{ code: <code /> }}
        />
      </p>
      <p className="muted small">
        <RichText
          text="customModels.capabilityHint"
          values={{ engine }}
          elements={{ reasoning: <strong />, vision: <strong /> }}
        />
      </p>
      {rows.map((row, at) => (
        <ProviderCard
          key={row.id}
          row={row}
          onChange={(changed) => change(rows.with(at, changed))}
          onRemove={() => change(rows.toSpliced(at, 1))}
        />
      ))}
      <button type="button" onClick={() => change([...rows, emptyProvider()])}>
        <Plus />
        {t('customModels.addProviderButton')}
      </button>
      {errors.length > 0 && (
        <ul role="alert" className="notice error small">
          {errors.map((error) => (
            <li key={error}>• {error}</li>
          ))}
        </ul>
      )}
      <div className="settings-line">
        <button
          ref={saveButton}
          type="button"
          className="primary"
          disabled={isBusy}
          onClick={() => run(save())}
        >
          <Save />
          {t('customModels.saveButton', { fileName: location.name })}
        </button>
        {(isEdited || isOutdated) && (
          <button type="button" disabled={isBusy} onClick={discard}>
            {t('customModels.discardButton')}
          </button>
        )}
        {isEdited && <span className="badge warning">{t('customModels.unsavedBadge')}</span>}
        {wasSaved && !isEdited && (
          <button type="button" onClick={() => void restartAgent()}>
            <RotateCw />
            {t('customModels.savedRestartButton', { engine })}
          </button>
        )}
      </div>
    </div>
  )
}
