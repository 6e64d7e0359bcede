import type { GitTarget } from '../../../shared/types/git'
import { inBackground } from '../../failures'
import { t } from '../../i18n'
import { useAppStore } from '../../store'
import { isWorkspaceAtWork } from '../../store/sessions/at-work'
import { withGitOperation } from '../git/git-lock'
import type { DiffFile } from './diff-files'
import { workspaceRelativeDiffPath } from './diff-paths'

const isActive = (workspaceId: string) => useAppStore.getState().activeWorkspace?.id === workspaceId

/** What would be refused afterwards isn't asked about first. */
function assertDiscardable(workspaceId: string): void {
  const state = useAppStore.getState()
  if (state.editorDirty) throw new Error(t('diff.discard.saveEditor'))
  if (isWorkspaceAtWork(state, workspaceId)) throw new Error(t('diff.discard.agentWorking'))
}

/** Takes the shown changes back, once the user agrees. False when nothing was done. */
export async function discardDiffFiles(
  target: GitTarget,
  files: readonly DiffFile[],
  gitPrefix: string,
): Promise<boolean> {
  const { workspaceId } = target
  if (files.length === 0 || !isActive(workspaceId)) return false
  assertDiscardable(workspaceId)
  const count = files.length
  const isConfirmed = await useAppStore.getState().requestConfirm({
    title: t('diff.discard.title', { count }),
    message: t('diff.discard.message', {
      count,
      files: files.map(({ label }) => label).join('\n'),
    }),
    confirmLabel: t('diff.discard.confirm'),
    cancelLabel: t('common.cancel'),
    danger: true,
  })
  if (!isConfirmed || !isActive(workspaceId)) return false
  assertDiscardable(workspaceId)

  const patches = files.map(({ patch }) => patch)
  await withGitOperation(() => window.vellDesktop.files.discardDiff(target, patches))

  const { editorDirty, previewTarget, setPreviewTarget } = useAppStore.getState()
  const isPreviewed = files.some(
    ({ paths }) =>
      paths &&
      [paths.oldPath, paths.newPath].some(
        (path) => workspaceRelativeDiffPath(path, gitPrefix) === previewTarget?.relativePath,
      ),
  )
  if (previewTarget && isPreviewed && !editorDirty && isActive(workspaceId)) {
    inBackground(setPreviewTarget(null))
  }
  return true
}
