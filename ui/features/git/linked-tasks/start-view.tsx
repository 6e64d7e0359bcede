import { LoaderCircle, Plus } from 'lucide-react'
import { useId, useState } from 'react'
import type { RepoSet } from '../../../../shared/types/git'
import type { LinkedTaskMode } from '../../../../shared/types/workspace'
import { useAction } from '../../../controls/use-action'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { ErrorLine } from './error-line'
import { LinkedForm } from './linked-form'

const MODES: LinkedTaskMode[] = ['isolated', 'inPlace']

export function StartView({
  sets,
  loadError,
  initialSetId = '',
  onEdit,
  onClose,
}: {
  /** Null until they are known. */
  sets: RepoSet[] | null
  loadError: string | null
  initialSetId?: string | undefined
  /** Null for a new one. */
  onEdit: (setId: string | null) => void
  onClose: () => void
}) {
  const { t } = useTranslation()
  const id = useId()
  const createLinkedTaskTab = useAppStore((state) => state.createLinkedTaskTab)
  const [setId, setSetId] = useState(initialSetId)
  const [name, setName] = useState('')
  const [mode, setMode] = useState<LinkedTaskMode>('isolated')
  const { isBusy, error, act } = useAction()
  const selected = sets?.find((set) => set.id === setId) ?? sets?.[0]

  function start(): void {
    if (!selected) return
    const taskName = name.trim()
    act(async () => {
      const options = { setId: selected.id, mode, ...(taskName && { name: taskName }) }
      if (await createLinkedTaskTab(options)) onClose()
    })
  }

  return (
    <LinkedForm
      title={t('repoSets.start.title')}
      hint={t('repoSets.start.subtitle')}
      isBusy={isBusy}
      onSubmit={start}
      onClose={onClose}
    >
      <ErrorLine text={loadError} />
      <fieldset disabled={isBusy}>
        <legend>{t('repoSets.start.setLabel')}</legend>
        {sets?.length === 0 && <p className="muted">{t('repoSets.start.empty')}</p>}
        {sets?.map((set) => (
          <div key={set.id} className="linked-choice">
            <label title={set.members.map(({ sourcePath }) => sourcePath).join('\n')}>
              <input
                type="radio"
                name={`${id}-set`}
                checked={set === selected}
                onChange={() => setSetId(set.id)}
              />
              <span>
                <strong className="truncate">{set.name}</strong>
                <span className="muted small truncate">
                  {t('repoSets.start.repositoryCount', { count: set.members.length })}
                  {' · '}
                  {set.members.map((member) => member.name).join(', ')}
                </span>
              </span>
            </label>
            <button
              type="button"
              className="quiet"
              aria-label={t('repoSets.start.editSetAriaLabel', { name: set.name })}
              onClick={() => onEdit(set.id)}
            >
              {t('repoSets.start.editSet')}
            </button>
          </div>
        ))}
      </fieldset>
      <label className="linked-field">
        {t('repoSets.start.nameLabel')}
        <input
          type="text"
          data-autofocus
          placeholder={selected?.name ?? t('repoSets.start.namePlaceholder')}
          disabled={isBusy}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <fieldset disabled={isBusy}>
        <legend>{t('repoSets.start.modeLabel')}</legend>
        {MODES.map((choice) => (
          <div key={choice} className="linked-choice">
            <label>
              <input
                type="radio"
                name={`${id}-mode`}
                checked={mode === choice}
                onChange={() => setMode(choice)}
              />
              <span>
                <strong>{t(`repoSets.mode.${choice}.label`)}</strong>
                <span className="muted small">{t(`repoSets.mode.${choice}.description`)}</span>
              </span>
            </label>
          </div>
        ))}
      </fieldset>
      <ErrorLine text={error} />
      <div className="dialog-actions">
        <button type="button" disabled={isBusy} onClick={() => onEdit(null)}>
          <Plus />
          {t('repoSets.start.newSet')}
        </button>
        <span className="linked-gap" />
        <button type="button" disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </button>
        <button type="submit" className="primary" disabled={isBusy || !selected}>
          {isBusy && <LoaderCircle className="spinning" />}
          {t(isBusy ? 'repoSets.start.starting' : 'repoSets.start.submit')}
        </button>
      </div>
    </LinkedForm>
  )
}
