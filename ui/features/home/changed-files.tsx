import { GitCompare } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { GitStatusMap } from '../../../shared/types/files'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { oneAtATime } from '../../store/one-at-a-time'
import { ChangedFileRows, MAX_CHANGED_FILE_ROWS } from '../files/changed-file-rows'
import { TrustOfferOr } from '../git/trust-offer'
import { subscribeWorktreeRefresh } from '../git/worktree-refresh'
import { EmptyHint, SectionLabel } from './section'

const NO_CHANGES: GitStatusMap = {}
/** As high as the text that may follow. */
const NOTHING_YET = '\u00a0'

/** What the active workspace has not committed yet. */
export function ChangedFiles({ onOpen }: { onOpen: (workspaceId: string) => void }) {
  const { t } = useTranslation()
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const { known, error } = useGitStatus(workspaceId)
  const changes = known ?? NO_CHANGES
  const count = Object.keys(changes).length
  const unlisted = count - MAX_CHANGED_FILE_ROWS
  const noChanges = known ? t('common.noWorkingTreeChanges') : NOTHING_YET
  const hint = workspaceId ? noChanges : t('home.changedFiles.noWorkspace')
  const open = () => workspaceId && onOpen(workspaceId)

  return (
    <section className="card">
      <SectionLabel text={t('common.changedFilesHeading')} count={known && count} />
      {error === undefined ? (
        count === 0 && <EmptyHint text={hint} />
      ) : (
        <TrustOfferOr workspaceId={workspaceId} error={error}>
          <EmptyHint text={t('review.gitStatusUnavailable')} />
        </TrustOfferOr>
      )}
      <ChangedFileRows changes={changes} onOpen={open} />
      {unlisted > 0 && (
        <button type="button" className="quiet home-row muted" onClick={open}>
          <GitCompare />
          {t('home.changedFiles.moreOpenDiff', { count: unlisted })}
        </button>
      )}
    </section>
  )
}

/** Holds neither until git has answered for the first time. */
function useGitStatus(workspaceId: string | undefined) {
  const [status, setStatus] = useState<{ known?: GitStatusMap; error?: string }>({})
  useEffect(() => {
    let isWanted = true
    const load = oneAtATime(async () => {
      const answer = await window.vellDesktop.files.getGitStatus(workspaceId).then(
        (known) => ({ known }),
        (failure) => ({ error: formatIpcError(failure) }),
      )
      if (isWanted) setStatus(answer)
    })
    void load()
    const unsubscribe = subscribeWorktreeRefresh(load, false)
    return () => {
      isWanted = false
      unsubscribe()
    }
  }, [workspaceId])
  return status
}
