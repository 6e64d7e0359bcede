import { DEFAULT_PUSH_REMOTE, pushDestination } from '../../shared/git/push-destination'
import { t } from '../../shared/i18n'
import type { GitConveyorStatus } from '../../shared/types/git'
import { appLog } from '../base/app-log'
import { withoutCredentials } from '../base/without-credentials'
import { readBranchRoute } from './branch-route'
import { assertSeenBranch, readCheckoutState } from './checkout-state'
import { getGitConveyorStatus } from './conveyor-status'
import { activeGitOperation } from './operation-in-progress'
import { recordPush } from './publication'
import { changeWithGit } from './run-git'

/** What the user has agreed to. */
interface ConfirmedPush {
  branch?: string
  destination?: string
}

export async function pushBranch(
  cwd: string,
  confirmed: ConfirmedPush = {},
): Promise<GitConveyorStatus> {
  const state = await readCheckoutState(cwd)
  assertSeenBranch(state, confirmed.branch)
  const { branch, head, dirtyTrackedFiles } = state
  if (!branch) throw new Error(t('errors.git.detachedHeadPush'))
  if (dirtyTrackedFiles > 0) throw new Error(t('errors.git.commitBeforePush'))
  const operation = await activeGitOperation(cwd)
  if (operation) throw new Error(t('errors.git.operationInProgressPush', { operation }))

  const { pushTarget, pushRemote, isPushedElsewhere } = await readBranchRoute(cwd, branch)
  const remote = pushRemote ?? DEFAULT_PUSH_REMOTE
  if (remote === '.') throw new Error(t('errors.git.pushUpstreamIsLocal'))
  const upstreamBranch = pushTarget?.branch ?? null
  const target = pushDestination({ branch, pushRemote: withoutCredentials(remote), upstreamBranch })
  if (confirmed.destination !== undefined && confirmed.destination !== target) {
    throw new Error(t('errors.git.pushTargetChanged', { target }))
  }

  const setUpstream = pushTarget || isPushedElsewhere ? [] : ['--set-upstream']
  // Not HEAD, which may be another branch by now. In full: by a short name a tag could be meant.
  const refspec = `refs/heads/${branch}:refs/heads/${upstreamBranch ?? branch}`
  await changeWithGit(['push', ...setUpstream, '--', remote, refspec], cwd)

  const { trackingRef } = await readBranchRoute(cwd, branch)
  if (trackingRef) {
    await recordPush(cwd, trackingRef, head).catch((error) => {
      appLog.warn('git', 'A push could not be recorded', error)
    })
  }
  return getGitConveyorStatus(cwd)
}
