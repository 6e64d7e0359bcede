import type { BranchChangeResult, GitConveyorStatus, GitTarget } from '../../../../shared/types/git'
import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { isWorkspaceAtWork } from '../../../store/sessions/at-work'
import { assertWorkspace } from '../conveyor/steps'
import { withGitOperation } from '../git-lock'

function statusOf(result: BranchChangeResult): GitConveyorStatus {
  if (!result.ok) throw new Error(result.error)
  return result.status
}

/** What is edited belongs to the branch that it was opened on. */
function assertNothingUnsaved({ workspaceId }: GitTarget): void {
  assertWorkspace(workspaceId)
  if (useAppStore.getState().editorDirty) throw new Error(t('conveyor.branches.saveEditor'))
}

/** Null when the user keeps the unsaved edits of the file shown. */
export const switchProjectBranch = (
  target: GitTarget,
  branch: string,
): Promise<GitConveyorStatus | null> =>
  withGitOperation(async () => {
    assertNothingUnsaved(target)
    const { previewTarget, setPreviewTarget } = useAppStore.getState()
    if (previewTarget && !(await setPreviewTarget(null))) return null
    assertNothingUnsaved(target)
    if (isWorkspaceAtWork(useAppStore.getState(), target.workspaceId))
      throw new Error(t('conveyor.branches.agentWorking'))
    return statusOf(await window.vellDesktop.git.switchBranch(target, branch))
  })

export async function createProjectBranch(
  target: GitTarget,
  name: string,
): Promise<GitConveyorStatus> {
  const trimmed = name.trim()
  if (!trimmed) throw new Error(t('conveyor.branches.nameRequired'))
  return withGitOperation(async () => {
    assertWorkspace(target.workspaceId)
    return statusOf(await window.vellDesktop.git.createBranch(target, trimmed))
  })
}
