import { DEFAULT_PUSH_REMOTE } from '../../shared/git/push-destination'
import { githubRepoFromRemote } from './github'
import { execGit, gitValue, runGit } from './run-git'

interface UpstreamRef {
  /** "." when it is a branch of the same repository. */
  remote: string
  branch: string
}

/** Where a branch goes: by a push, and by a pull request. */
export interface BranchRoute {
  /** Null when a push makes or moves a branch of the same name. */
  pushTarget: UpstreamRef | null
  pushRemote: string | null
  /** Of a branch that names none. */
  defaultRemote: string
  /** The branch is pulled from one remote and pushed to another, as from a project and to its fork. */
  isPushedElsewhere: boolean
  /** Our record of the pushed branch. Null until the branch has a place on a named remote. */
  trackingRef: string | null
  baseRemote: string | null
  baseBranch: string | null
  /** These two as "owner/repo". */
  baseRepo: string | null
  headRepo: string | null
  headBranch: string | null
  /** As `baseRepo`, and known before the branch is published. */
  pullRequestRepo: string | null
}

const FORK_SOURCE_REMOTE = 'upstream'
/** They count as such also where a clone remembers another one: it may have been renamed since. */
export const CONVENTIONAL_BASE_BRANCHES = ['main', 'master']
const REMOTE_TIMEOUT_MS = 30_000
const HEADS = 'refs/heads/'
/** No pattern for the names themselves: it would miss those that the user's locale can't read. */
const REMOTE_SETTINGS = String.raw`^(remote|branch)\.`

/** As they are written: `git remote` would show addresses that the user has others put in place of. */
async function readRemoteSettings(cwd: string): Promise<Map<string, string[]>> {
  const args = ['config', '-z', '--get-regexp', REMOTE_SETTINGS]
  // Git fails when there are none.
  const output = await runGit(args, cwd).then(
    ({ stdout }) => stdout,
    () => '',
  )
  const settings = new Map<string, string[]>()
  for (const entry of output.split('\0')) {
    const [key = '', ...lines] = entry.split('\n')
    settings.set(key, [...(settings.get(key) ?? []), lines.join('\n').trim()])
  }
  return settings
}

/** Where a fetch keeps a remote's branch. A clone of one branch has no rule for the others. */
function trackingRefOf({ remote, branch }: UpstreamRef, refspecs: readonly string[]): string {
  const ref = HEADS + branch
  for (const refspec of refspecs) {
    const [source = '', target] = refspec.replace(/^\+/, '').split(':')
    if (!target) continue
    if (source === ref) return target
    const [start = '', end] = source.split('*')
    if (end !== undefined && ref.startsWith(start) && ref.endsWith(end)) {
      return target.replace('*', () => ref.slice(start.length, ref.length - end.length))
    }
  }
  return `refs/remotes/${remote}/${branch}`
}

/** What this clone knows of the default branches of these remotes. */
export async function readDefaultBranches(
  cwd: string,
  remotes: readonly (string | null | undefined)[],
) {
  const patterns = remotes.flatMap((remote) =>
    remote
      ? ['HEAD', ...CONVENTIONAL_BASE_BRANCHES].map((name) => `refs/remotes/${remote}/${name}`)
      : [],
  )
  // Says nothing of a HEAD whose branch is gone, as after the remote has given it another name.
  const args = ['for-each-ref', '--format=%(refname) %(symref)', ...patterns]
  const listed = patterns.length > 0 ? await gitValue(args, cwd).catch(() => '') : ''
  const refs = new Map(listed.split(/\r?\n/).map((row) => row.split(' ') as [string, string]))
  return {
    recorded(remote: string): string | null {
      const own = `refs/remotes/${remote}/`
      const ref = refs.get(`${own}HEAD`)
      return ref?.startsWith(own) ? ref.slice(own.length) : null
    },
    conventional: (remote: string): string | null =>
      CONVENTIONAL_BASE_BRANCHES.find((name) => refs.has(`refs/remotes/${remote}/${name}`)) ?? null,
  }
}

/** What the remote says itself. A clone remembers what was true on its first day, if anything. */
export async function askDefaultBranch(cwd: string, remote: string): Promise<string | null> {
  const args = ['ls-remote', '--symref', '--', remote, 'HEAD']
  const { stdout } = await execGit(args, cwd, { timeoutMs: REMOTE_TIMEOUT_MS })
  return /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(stdout)?.[1] ?? null
}

export async function readBranchRoute(cwd: string, branch: string | null): Promise<BranchRoute> {
  const settings = await readRemoteSettings(cwd)
  const setting = (key: string) => settings.get(key)?.at(-1) || null
  const urlOf = (remote: string | null) => remote && setting(`remote.${remote}.url`)
  const repoOf = (remote: string | null) => githubRepoFromRemote(urlOf(remote))

  const ownRemote = branch && setting(`branch.${branch}.remote`)
  const merge = (branch && setting(`branch.${branch}.merge`)) ?? ''
  const upstream =
    ownRemote && merge.startsWith(HEADS)
      ? { remote: ownRemote, branch: merge.slice(HEADS.length) }
      : null
  const remotes = [...settings.keys()].flatMap((key) => /^remote\.(.+)\.url$/s.exec(key)?.[1] ?? [])
  // Git, too, takes the only one whatever its name.
  const defaultRemote = remotes.length === 1 ? remotes[0]! : DEFAULT_PUSH_REMOTE
  const pullRemote = ownRemote ?? (urlOf(defaultRemote) ? defaultRemote : null)
  const pushRemote =
    (branch && setting(`branch.${branch}.pushremote`)) ??
    setting('remote.pushdefault') ??
    pullRemote
  const isPushedElsewhere = pullRemote !== null && pushRemote !== pullRemote
  const baseRemote = urlOf(FORK_SOURCE_REMOTE)
    ? FORK_SOURCE_REMOTE
    : (upstream?.remote ?? (isPushedElsewhere ? pullRemote : null))
  const defaults = await readDefaultBranches(cwd, [baseRemote, upstream?.remote])

  /** A topic that tracks the branch it was started from must not be pushed onto that. */
  function tracksItsBase({ remote, branch: tracked }: UpstreamRef): boolean {
    if (tracked === branch || CONVENTIONAL_BASE_BRANCHES.includes(branch ?? '')) return false
    return [...CONVENTIONAL_BASE_BRANCHES, defaults.recorded(remote)].includes(tracked)
  }
  const pushTarget = upstream && !isPushedElsewhere && !tracksItsBase(upstream) ? upstream : null
  const place =
    isPushedElsewhere && pushRemote && branch ? { remote: pushRemote, branch } : pushTarget
  return {
    pushTarget,
    pushRemote,
    defaultRemote,
    isPushedElsewhere,
    trackingRef:
      place && urlOf(place.remote)
        ? trackingRefOf(place, settings.get(`remote.${place.remote}.fetch`) ?? [])
        : null,
    baseRemote,
    baseBranch: baseRemote && (defaults.recorded(baseRemote) ?? defaults.conventional(baseRemote)),
    baseRepo: repoOf(baseRemote),
    headRepo:
      repoOf(pushRemote) ??
      (isPushedElsewhere ? githubRepoFromRemote(pushRemote) : repoOf(defaultRemote)),
    headBranch: pushTarget?.branch ?? branch,
    pullRequestRepo: repoOf(baseRemote ?? pushRemote),
  }
}
