import type { GitConveyorStatus } from '../types/git'

export const DEFAULT_PUSH_REMOTE = 'origin'

type Route = Pick<GitConveyorStatus, 'branch' | 'pushRemote' | 'upstreamBranch'>

/** As the user is asked to confirm it, such as "origin/topic". */
export const pushDestination = ({ branch, pushRemote, upstreamBranch }: Route): string =>
  `${pushRemote ?? DEFAULT_PUSH_REMOTE}/${upstreamBranch ?? branch}`
