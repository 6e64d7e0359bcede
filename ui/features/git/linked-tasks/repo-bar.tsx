/*
 * Shows a bar for the active workspace if it is a linked task: a chip for each repository, a way
 * to add one, and the dialog that ships them all. The rows come from useRepoStatuses, and clicking
 * a chip puts that repository in focus. Whether the dialog is open depends on local state and on
 * shipRuns, which is kept by workspace id and so survives this component.
 */
import './linked-tasks.css'
import { FolderPlus, GitPullRequest, Rocket, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { LinkedRepoStatus } from '../../../../shared/types/git'
import type { LinkedTaskWorkspace } from '../../../../shared/types/workspace'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { useAppStore } from '../../../store'
import { RepoChanges } from './repo-changes'
import { ShipAllDialog } from './ship-all-dialog'
import { shipRuns } from './ship-run'
import { useRepoStatuses } from './use-repo-statuses'

/** The repositories of the linked task in front; one of them is what the panels show. */
export function RepoBar() {
  const workspace = useAppStore((state) => state.activeWorkspace)
  // Also covers the case that no workspace is active.
  if (workspace?.kind !== 'repoSet') return null
  // The key mounts the bar anew for each task, so a ship dialog opened for one does not appear
  // open on the next.
  return <TaskRepoBar key={workspace.id} workspace={workspace} />
}

function TaskRepoBar({ workspace }: { workspace: LinkedTaskWorkspace }) {
  const { t } = useTranslation()
  const { id, name, linkedTask } = workspace
  // Repositories are told apart by name, both as the key of a chip and when asking for the focus.
  const { rows, error, refresh, focus } = useRepoStatuses(id, linkedTask.repos.length)
  const addRepoToLinkedTask = useAppStore((state) => state.addRepoToLinkedTask)
  // Covers only the time before a run exists; from then on hasRun is enough to keep the dialog
  // open.
  const [isShipping, setShipping] = useState(false)
  // One that was begun before the user went to another tab is shown again.
  const hasRun = shipRuns.useValue(id) !== undefined

  return (
    <section className="repo-bar" aria-label={t('repoSets.bar.ariaLabel')}>
      <span className="muted small" title={linkedTask.setName}>
        {t(`repoSets.mode.${linkedTask.mode}.short`)}
      </span>
      <div className="repo-chips">
        {rows.map((row) => (
          <RepoChip key={row.name} row={row} onFocus={() => void focus(row.name)} />
        ))}
      </div>
      {error !== null && (
        <span className="repo-bar-error small" role="alert" title={error}>
          <TriangleAlert />
          <span className="truncate">{error}</span>
        </span>
      )}
      <div className="repo-actions">
        <button
          type="button"
          className="quiet"
          title={t('repoSets.bar.addRepositoryTitle')}
          onClick={() => void addRepoToLinkedTask()}
        >
          <FolderPlus />
          {t('repoSets.bar.addRepository')}
        </button>
        <button
          type="button"
          title={t('repoSets.bar.shipAllTitle')}
          onClick={() => {
            // The dialog opens at once with the rows known so far, and is given the new ones when
            // the refresh brings them.
            setShipping(true)
            // New files of the last seconds are to be offered too.
            void refresh()
          }}
        >
          <Rocket />
          {t('repoSets.bar.shipAll')}
        </button>
      </div>
      {(isShipping || hasRun) && (
        <ShipAllDialog
          workspaceId={id}
          rows={rows}
          defaultTitle={name}
          onClose={() => {
            // Both have to go: either one alone would keep the dialog open. Clearing the run also
            // means that the next opening starts without the old results.
            setShipping(false)
            shipRuns.set(id, undefined)
          }}
        />
      )}
    </section>
  )
}

/**
 * The link to the pull request stands beside the focus button and not in it, since a button may
 * not contain another, and a click on it should not move the focus.
 */
function RepoChip({ row, onFocus }: { row: LinkedRepoStatus; onFocus: () => void }) {
  const { t } = useTranslation()
  // Without a URL there is no link. A missing branch is shown as detached.
  const { name, pullRequestUrl } = row
  return (
    <span className="repo-chip">
      <button
        type="button"
        className="quiet"
        aria-pressed={row.focused}
        title={row.workPath}
        onClick={onFocus}
      >
        <span className="truncate">{name}</span>
        {row.role === 'main' && <span className="badge">{t('repoSets.bar.main')}</span>}
        <span className="repo-branch muted small">
          {row.branch ?? t('conveyor.detachedBranch')}
        </span>
        <RepoChanges row={row} />
        {row.sourceWasDirty && (
          <span
            className="repo-changed"
            role="img"
            title={t('repoSets.bar.sourceWasDirty')}
            aria-label={t('repoSets.bar.sourceWasDirty')}
          >
            <TriangleAlert />
          </span>
        )}
      </button>
      {pullRequestUrl && (
        <IconButton
          title={t('repoSets.bar.openPullRequest')}
          label={t('repoSets.bar.openPullRequestAriaLabel', { name })}
          onClick={() => openExternal(pullRequestUrl)}
        >
          <GitPullRequest />
        </IconButton>
      )}
    </span>
  )
}
