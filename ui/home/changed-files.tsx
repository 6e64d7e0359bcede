import { GitCompare } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import type { GitStatusMap } from '../../shared/types/files'
import { formatGitStatus } from '../files/git-status-tag'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'
import { isOffered } from '../store/views/offered'
import { EmptyHint, SectionLabel } from './section'

const MAX_CHANGED_FILES = 8
const NO_CHANGES: GitStatusMap = {}

/** What the active workspace has not committed yet. */
export function ChangedFiles({ onOpen }: { onOpen: (workspaceId: string) => void }) {
  const { t } = useTranslation()
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const status = useGitStatus(workspaceId)
  const changes = useMemo(
    () => Object.entries(status).sort(([a], [b]) => a.localeCompare(b)),
    [status],
  )
  const unlisted = changes.length - MAX_CHANGED_FILES
  const open = () => workspaceId && onOpen(workspaceId)
  const hasDiffView = isOffered('diff')

  return (
    <section className="card home-changes">
      <SectionLabel text={t('common.changedFilesHeading')} count={changes.length} />
      {changes.length === 0 && (
        <EmptyHint
          text={t(workspaceId ? 'common.noWorkingTreeChanges' : 'home.changedFiles.noWorkspace')}
        />
      )}
      {changes.slice(0, MAX_CHANGED_FILES).map(([path, entry]) => (
        <button
          key={path}
          type="button"
          className="quiet home-row"
          title={path}
          disabled={!hasDiffView}
          onClick={open}
        >
          <span className="badge mono">{formatGitStatus(entry)}</span>
          {/* Cut at its start: the name is what tells the files apart. */}
          <span className="truncate" dir="rtl">
            <bdi>{path}</bdi>
          </span>
        </button>
      ))}
      {unlisted > 0 && hasDiffView && (
        <button type="button" className="quiet home-row muted" onClick={open}>
          <GitCompare />
          {t('home.changedFiles.moreOpenDiff', { count: unlisted })}
        </button>
      )}
    </section>
  )
}

function useGitStatus(workspaceId: string | undefined): GitStatusMap {
  const [status, setStatus] = useState(NO_CHANGES)
  // biome-ignore lint/correctness/useExhaustiveDependencies: main answers for the active workspace
  useEffect(() => {
    let isWanted = true
    const show = (answer: GitStatusMap) => isWanted && setStatus(answer)
    window.vellDesktop.files.getGitStatus().then(show, () => show(NO_CHANGES))
    return () => {
      isWanted = false
    }
  }, [workspaceId])
  return status
}
