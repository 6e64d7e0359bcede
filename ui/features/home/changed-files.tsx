import { GitCompare } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { GitStatusMap } from '../../../shared/types/files'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { ChangedFileRows, MAX_CHANGED_FILE_ROWS } from '../files/changed-file-rows'
import { EmptyHint, SectionLabel } from './section'

const NO_CHANGES: GitStatusMap = {}
/** As high as the text that may follow. */
const NOTHING_YET = '\u00a0'

/** What the active workspace has not committed yet. */
export function ChangedFiles({ onOpen }: { onOpen: (workspaceId: string) => void }) {
  const { t } = useTranslation()
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const known = useGitStatus(workspaceId)
  const changes = known ?? NO_CHANGES
  const count = Object.keys(changes).length
  const unlisted = count - MAX_CHANGED_FILE_ROWS
  const noChanges = known ? t('common.noWorkingTreeChanges') : NOTHING_YET
  const hint = workspaceId ? noChanges : t('home.changedFiles.noWorkspace')
  const open = () => workspaceId && onOpen(workspaceId)

  return (
    <section className="card">
      <SectionLabel text={t('common.changedFilesHeading')} count={known && count} />
      {count === 0 && <EmptyHint text={hint} />}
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

/** Undefined until git has answered for the first time. */
function useGitStatus(workspaceId: string | undefined): GitStatusMap | undefined {
  const [status, setStatus] = useState<GitStatusMap>()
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
