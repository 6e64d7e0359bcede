/*
 * Edits a set of repositories, or a new one, as a local copy that reaches the store of sets only
 * on save. Name and members live in state, each change to the members makes a new list through the
 * repo-set-members helpers, and repoSetDraftProblem decides whether the result can be saved.
 * Adding, saving and deleting go through act, which supplies isBusy and the error shown in the
 * form. After a save or a delete onDone leads back to the start view.
 */
import { FolderPlus, Trash2 } from 'lucide-react'
import { useId, useState } from 'react'
import { describeRepoSetDraftProblem, repoSetDraftProblem } from '../../../../shared/git/repo-sets'
import { pathsEqual } from '../../../../shared/paths'
import type { RepoSet, RepoSetMember } from '../../../../shared/types/git'
import { IconButton } from '../../../controls/icon-button'
import { useAction } from '../../../controls/use-action'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import type { LinkedTaskDialog } from '../../../store/workspaces/workspaces'
import { ErrorLine } from './error-line'
import { LinkedForm } from './linked-form'
import {
  addRepoSetMember,
  removeRepoSetMember,
  renameRepoSetMember,
  setMainRepoSetMember,
} from './repo-set-members'

/**
 * The set only seeds the state on the first render. To show another one, or one that has just been
 * loaded, the parent has to give this component a new key.
 */
export function EditView({
  set,
  loading,
  onDone,
  onClose,
}: {
  /** Null for a new one. */
  set: RepoSet | null
  /**
   * True while the set to edit is still being fetched: set is null then, yet the title speaks of
   * editing, and the fields and Save are disabled.
   */
  loading: boolean
  onDone: (next: LinkedTaskDialog) => Promise<void>
  onClose: () => void
}) {
  const { t } = useTranslation()
  const [name, setName] = useState(set?.name ?? '')
  // Held in state so that the list stays the same object. A fallback [] made on each render would
  // differ from members every time and make the form look edited.
  const [initialMembers] = useState<RepoSetMember[]>(set?.members ?? [])
  const [members, setMembers] = useState(initialMembers)
  const { isBusy, error, act } = useAction()
  // Null when the draft can be saved. It is told only once there is a member, so a new form does
  // not open with a complaint, though Save is disabled from the start.
  const problem = repoSetDraftProblem(name, members)
  // The name is compared by value, the members by identity: choosing another main repository and
  // then the first one again still counts as edited.
  const isEdited = name !== (set?.name ?? '') || members !== initialMembers

  // The id is left out when there is none to preselect, as after a delete.
  const showStart = (setId?: string) => onDone({ view: 'start', ...(setId && { setId }) })

  async function addRepository(): Promise<void> {
    const { system, repoSets } = window.vellDesktop
    // Nothing comes back when the picker is cancelled, and the form stays as it was. The fieldset
    // is disabled while busy, so the rows cannot change members under the open picker.
    const folder = await system.openDialog({ title: t('repoSets.edit.pickFolderTitle') })
    if (!folder) return
    const found = await repoSets.inspectFolder(folder)
    // Compares the path that inspectFolder reports, not the one picked, since that is what gets
    // stored. The path is also the key of a row, so it must be unique in the set.
    if (members.some(({ sourcePath }) => pathsEqual(sourcePath, found.path))) {
      throw new Error(t('repoSets.errors.duplicateFolder', { path: found.path }))
    }
    setMembers(addRepoSetMember(members, found))
  }

  function save(): void {
    // Holds for each way of submitting the form, whatever the state of the Save button.
    if (problem) return
    act(async () => {
      // With an id the existing set is saved; without one it is new, and its id is taken from the
      // answer.
      const draft = { ...(set && { id: set.id }), name, members }
      const saved = await window.vellDesktop.repoSets.save(draft)
      await showStart(saved.id)
    })
  }

  async function remove({ id, name: savedName }: RepoSet): Promise<void> {
    // Asked before act begins, so the form does not count as busy while the question is open.
    const isConfirmed = await useAppStore.getState().requestConfirm({
      title: t('repoSets.edit.deleteConfirmTitle'),
      message: t('repoSets.edit.deleteConfirmMessage', { name: savedName }),
      confirmLabel: t('common.delete'),
      cancelLabel: t('common.cancel'),
      danger: true,
    })
    if (!isConfirmed) return
    // An error keeps the form open, as showStart is reached only after the delete has succeeded.
    act(async () => {
      await window.vellDesktop.repoSets.delete(id)
      await showStart()
    })
  }

  return (
    <LinkedForm
      title={t(set || loading ? 'repoSets.edit.editTitle' : 'repoSets.edit.newTitle')}
      hint={t('repoSets.edit.hint')}
      isBusy={isBusy}
      isWritten={isEdited}
      onSubmit={save}
      onClose={onClose}
    >
      <label className="linked-field">
        {t('repoSets.edit.nameLabel')}
        <input
          type="text"
          data-autofocus
          disabled={isBusy || loading}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <fieldset disabled={isBusy || loading}>
        <legend>{t('repoSets.edit.repositoriesLabel')}</legend>
        <MemberRows members={members} onChange={setMembers} />
        <button type="button" onClick={() => act(addRepository)}>
          <FolderPlus />
          {t('repoSets.edit.addRepository')}
        </button>
      </fieldset>
      {problem && members.length > 0 && (
        <p className="muted small" role="status">
          {describeRepoSetDraftProblem(problem)}
        </p>
      )}
      <ErrorLine text={error} />
      <div className="dialog-actions">
        {set && (
          <button
            type="button"
            className="quiet"
            disabled={isBusy}
            onClick={() => void remove(set)}
          >
            <Trash2 />
            {t('repoSets.edit.delete')}
          </button>
        )}
        <span className="linked-gap" />
        <button type="button" disabled={isBusy} onClick={() => void showStart(set?.id)}>
          {t('repoSets.edit.back')}
        </button>
        <button type="submit" className="primary" disabled={isBusy || loading || problem !== null}>
          {t('common.save')}
        </button>
      </div>
    </LinkedForm>
  )
}

/**
 * Keeps no state of its own: each edit hands a whole new list to onChange.
 */
function MemberRows({
  members,
  onChange,
}: {
  members: RepoSetMember[]
  onChange: (members: RepoSetMember[]) => void
}) {
  const { t } = useTranslation()
  // Radio buttons exclude each other by name, so the name must not be shared with another group on
  // the page.
  const group = useId()
  // Keyed by path and not by name: the name changes with each letter typed, and a new key would
  // remount the input and lose the focus.
  return members.map((member, index) => (
    <div key={member.sourcePath} className="linked-member">
      <label title={t('repoSets.edit.mainTitle')}>
        <input
          type="radio"
          name={group}
          checked={member.role === 'main'}
          onChange={() => onChange(setMainRepoSetMember(members, index))}
        />
        {t('repoSets.edit.mainLabel')}
      </label>
      <div>
        <input
          type="text"
          aria-label={t('repoSets.edit.repositoryNameAriaLabel')}
          value={member.name}
          onChange={(event) => onChange(renameRepoSetMember(members, index, event.target.value))}
        />
        <span className="muted small truncate" title={member.sourcePath}>
          {member.sourcePath}
        </span>
      </div>
      <IconButton
        title={t('repoSets.edit.removeRepositoryAriaLabel', { name: member.name })}
        onClick={() => onChange(removeRepoSetMember(members, index))}
      >
        <Trash2 />
      </IconButton>
    </div>
  ))
}
