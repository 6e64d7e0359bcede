import './branches.css'
import { GitBranch, LoaderCircle, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { IconButton } from '../../controls/icon-button'
import { useBusy } from '../../controls/use-busy'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { createProjectBranch, switchProjectBranch } from './change-branch'
import { NewBranchForm } from './new-branch-form'
import { useBranches } from './use-branches'

/** No branch can be called so. */
const NEW_BRANCH_OPTION_VALUE = ':new-branch'

/** The branch of the active workspace, and the way to another. To be mounted anew for each. */
export function ProjectBranchSelector({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation()
  const { repository, loadError, refresh, dismissLoadError } = useBranches()
  const { isBusy, run } = useBusy()
  const isRunning = useRef(false)
  const [switchError, setSwitchError] = useState<string | null>(null)
  const [newBranch, setNewBranch] = useState<{ name: string; error: string | null } | null>(null)
  const list = useRef<HTMLSelectElement>(null)

  const error = switchError ?? loadError
  const branch = repository?.branch ?? t('conveyor.detachedBranch')

  function act(action: () => Promise<unknown>, onFailure: (text: string) => void): void {
    if (isRunning.current) return
    isRunning.current = true
    setSwitchError(null)
    const work = async () => {
      try {
        await action()
        await refresh()
      } catch (failure) {
        onFailure(formatIpcError(failure))
        // The user can try again meanwhile.
        void refresh()
      }
      isRunning.current = false
    }
    void run(work())
  }

  function choose(value: string): void {
    if (!repository || isRunning.current) return
    if (value === NEW_BRANCH_OPTION_VALUE) {
      setSwitchError(null)
      setNewBranch({ name: '', error: null })
    } else if (value !== repository.branch) {
      const target = { workspaceId, folder: repository.folder }
      act(() => switchProjectBranch(target, value), setSwitchError)
    }
  }

  function closeForm(): void {
    setNewBranch(null)
    list.current?.focus()
  }

  function create(name: string): void {
    if (!repository) return
    const target = { workspaceId, folder: repository.folder }
    act(
      async () => {
        await createProjectBranch(target, name)
        closeForm()
      },
      (text) => setNewBranch((form) => form && { ...form, error: text }),
    )
  }

  if (!repository && error === null) return null
  const isListed = repository?.branch && repository.local.includes(repository.branch)
  return (
    <div className="branch-selector">
      {repository && (
        <>
          <span title={t('statusBar.gitBranch', { branch })}>
            {isBusy ? <LoaderCircle className="spinning" /> : <GitBranch />}
          </span>
          <select
            ref={list}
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
            {repository.branch !== null && !isListed && <option>{branch}</option>}
            {repository.local.map((name) => (
              <option key={name}>{name}</option>
            ))}
            <option value={NEW_BRANCH_OPTION_VALUE}>
              {t('conveyor.branches.newBranchOption')}
            </option>
          </select>
        </>
      )}
      {repository && newBranch && (
        <NewBranchForm
          {...newBranch}
          start={branch}
          isBusy={isBusy}
          onChange={(name) => setNewBranch({ name, error: null })}
          onSubmit={() => create(newBranch.name)}
          onClose={closeForm}
        />
      )}
      {error !== null && (
        <div className="branch-popup branch-error notice error" role="alert">
          <span>{error}</span>
          <IconButton
            title={t('common.dismiss')}
            onClick={() => {
              setSwitchError(null)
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
