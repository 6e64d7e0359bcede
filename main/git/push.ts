import { t } from '../../shared/i18n'
import type { GitConveyorStatus } from '../../shared/types/git'
import { readBranchRoute } from './branch-route'
import { readCheckoutState } from './checkout-state'
import { getGitConveyorStatus } from './conveyor-status'
import { activeGitOperation } from './operation-in-progress'
import { changeWithGit } from './run-git'

export async function pushBranch(cwd: string): Promise<GitConveyorStatus> {
  const { branch, dirtyTrackedFiles, hasUpstream } = await readCheckoutState(cwd)
  if (!branch) throw new Error(t('errors.git.detachedHeadPush'))
  if (dirtyTrackedFiles > 0) throw new Error(t('errors.git.commitBeforePush'))
  const operation = await activeGitOperation(cwd)
  if (operation) throw new Error(t('errors.git.operationInProgressPush', { operation }))

  const { pushTarget, pushRemote } = await readBranchRoute(cwd, branch)
  const remote = pushTarget?.remote ?? pushRemote ?? 'origin'
  if (remote === '.') throw new Error(t('errors.git.pushUpstreamIsLocal'))
  const setUpstream = pushTarget && hasUpstream ? [] : ['--set-upstream']
  // In full: by its short name a tag could be meant.
  const target = `HEAD:refs/heads/${pushTarget?.branch ?? branch}`
  await changeWithGit(['push', ...setUpstream, '--', remote, target], cwd)
  return getGitConveyorStatus(cwd)
}
