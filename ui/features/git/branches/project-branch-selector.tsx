import './branches.css'
import { GitBranch, LoaderCircle, X } from 'lucide-react'
import { useRef, useState } from 'react'
import type { GitTarget } from '../../../../shared/types/git'
import { leaveFocusToComposer } from '../../../controls/composer-focus'
import { IconButton } from '../../../controls/icon-button'
import { MAX_OPTIONS, MoreOptions } from '../../../controls/more-items'
import { shownLine } from '../../../controls/shown-line'
import { useAction } from '../../../controls/use-action'
import { useTranslation } from '../../../i18n'
import { createProjectBranch, switchProjectBranch } from './change-branch'
import { NewBranchForm } from './new-branch-form'
import { type RepositoryBranches, useBranches } from './use-branches'

/** No branch can be called so. */
const NEW_BRANCH_OPTION_VALUE = ':new-branch'

/** The branch of the active workspace, and the way to another. To be mounted anew for each. */
export function ProjectBranchSelector({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation()
  const { repository, loadError, refresh, dismissLoadError } = useBranches(workspaceId)
  const { isBusy, error, setError, act } = useAction()
  /** While the form for it is open. */
  const [newName, setNewName] = useState<string | null>(null)
  const root = useRef<HTMLDivElement>(null)

  // What the form was refused stands in the form.
  const popupError = (newName === null ? error : null) ?? loadError
  const branch = repository?.branch ?? t('conveyor.detachedBranch')

  const change = (action: (target: GitTarget) => Promise<unknown>) =>
    act(async () => {
      if (!repository) return
      try {
        await action({ workspaceId, folder: repository.folder })
      } catch (failure) {
        // The user can try again meanwhile.
        void refresh()
        throw failure
      }
      await refresh()
    })

  function choose(value: string): void {
    if (value === NEW_BRANCH_OPTION_VALUE) {
      setError(null)
      setNewName('')
    } else if (value !== repository?.branch) {
      // Whoever goes through the list by keys may want the next one.
      if (!root.current?.querySelector('select:focus-visible')) leaveFocusToComposer(root.current)
      change((target) => switchProjectBranch(target, value))
    }
  }

  function closeForm(): void {
    setError(null)
    setNewName(null)
    leaveFocusToComposer(root.current)
  }

  if (!repository && popupError === null) return null
  return (
    <div ref={root} className="branch-selector">
      {repository && (
        <>
          <span title={t('statusBar.gitBranch', { branch })}>
            {isBusy ? <LoaderCircle className="spinning" /> : <GitBranch />}
          </span>
          <select
            aria-label={t('conveyor.branches.label')}
            title={t('conveyor.branches.description')}
            value={repository.branch ?? ''}
            disabled={isBusy || loadError !== null}
            onChange={(event) => choose(event.target.value)}
          >
            {repository.branch === null && (
              <option value="" disabled>
                {branch}
              </option>
            )}
            <BranchOptions {...repository} />
            <option value={NEW_BRANCH_OPTION_VALUE}>
              {t('conveyor.branches.newBranchOption')}
            </option>
          </select>
        </>
      )}
      {repository && newName !== null && (
        <NewBranchForm
          name={newName}
          error={error}
          start={branch}
          isBusy={isBusy}
          onChange={(name) => {
            setNewName(name)
            setError(null)
          }}
          onSubmit={() =>
            change(async (target) => {
              await createProjectBranch(target, newName)
              closeForm()
            })
          }
          onClose={closeForm}
        />
      )}
      {popupError !== null && (
        <div className="branch-popup branch-error notice error" role="alert">
          <span>{popupError}</span>
          <IconButton
            title={t('common.dismiss')}
            onClick={() => {
              setError(null)
              dismissLoadError()
            }}
          >
            <X />
          </IconButton>
        </div>
      )}
    </div>
  )
}

/** The branch that is checked out may have no commit yet, and is in no list then. */
export function BranchOptions({ branch, local }: Pick<RepositoryBranches, 'branch' | 'local'>) {
  const drawn = local.slice(0, MAX_OPTIONS)
  const others = local.slice(MAX_OPTIONS).filter((name) => name !== branch)
  const names = branch === null || drawn.includes(branch) ? drawn : [branch, ...drawn]
  return (
    <>
      {names.map((name) => (
        <option key={name} value={name}>
          {shownLine(name)}
        </option>
      ))}
      <MoreOptions count={others.length} />
    </>
  )
}
