import type { BranchRoute } from './branch-route'
import type { CheckoutState } from './checkout-state'
import { unlessUntrusted } from './repository-trust'
import { changeWithGit, gitValue, runGit } from './run-git'

type Publication = Pick<CheckoutState, 'hasUpstream' | 'ahead' | 'behind'>

const UNPUBLISHED: Publication = { hasUpstream: false, ahead: 0, behind: 0 }

/**
 * How the branch stands to its pushed self. Git's status compares it with its upstream, which may be
 * on another remote, and which a clone of one branch doesn't find.
 */
export async function readPublication(
  cwd: string,
  { hasUpstream, ahead, behind }: CheckoutState,
  { isPushedElsewhere, trackingRef }: BranchRoute,
): Promise<Publication> {
  if (hasUpstream && !isPushedElsewhere) return { hasUpstream, ahead, behind }
  if (!trackingRef) return UNPUBLISHED
  const args = ['rev-list', '--left-right', '--count', `${trackingRef}...HEAD`, '--']
  return gitValue(args, cwd).then((counts) => {
    const [behind = 0, ahead = 0] = counts.split('\t').map(Number)
    return { hasUpstream: true, ahead, behind }
  }, unlessUntrusted(UNPUBLISHED))
}

/**
 * Git records a push only for branches that it also fetches. A rule to fetch this one would make
 * every `git pull` fail once the remote has deleted it.
 */
export async function recordPush(cwd: string, trackingRef: string, commit: string): Promise<void> {
  await runGit(['merge-base', '--is-ancestor', commit, trackingRef], cwd).catch(() =>
    changeWithGit(['update-ref', '-m', 'update by push', trackingRef, commit], cwd),
  )
}
