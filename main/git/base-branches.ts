import {
  askDefaultBranch,
  CONVENTIONAL_BASE_BRANCHES,
  readBranchRoute,
  readDefaultBranches,
} from './branch-route'
import { countAheadOfBase } from './conveyor-status'

interface BaseBranches {
  /** The one that work is merged into. Null when neither the remote nor this clone names it. */
  baseBranch: string | null
  /** Commits that it lacks. Null when it was never fetched. */
  aheadOfBase: number | null
  /** All that others may share, and that work reaches by a pull request alone. */
  shared: string[]
}

/** For those who must not push to one by mistake: fails when a remote can't be asked. */
export async function askBaseBranches(cwd: string, branch: string): Promise<BaseBranches> {
  const route = await readBranchRoute(cwd, branch)
  const named = [route.baseRemote, route.pushRemote].filter((name) => name !== null)
  // "." is this repository itself.
  const remotes = [...new Set(named)].filter((name) => name !== '.')
  if (remotes.length === 0) remotes.push(route.defaultRemote)
  const { recorded } = await readDefaultBranches(cwd, remotes)
  const asked = await Promise.all(remotes.map((remote) => askDefaultBranch(cwd, remote)))

  const baseRemote = remotes[0]!
  const baseBranch = asked[0] ?? recorded(baseRemote) ?? route.baseBranch
  const shared = [baseBranch, ...asked, ...remotes.map(recorded), ...CONVENTIONAL_BASE_BRANCHES]
  return {
    baseBranch,
    aheadOfBase: await countAheadOfBase(cwd, { baseRemote, baseBranch }),
    shared: shared.filter((name) => name !== null),
  }
}
