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
  baseRemote: string | null
  baseBranch: string | null
  /** These two as "owner/repo". */
  baseRepo: string | null
  headRepo: string | null
  headBranch: string | null
  /** As `baseRepo`, and known before the branch is published. */
  pullRequestRepo: string | null
}

const DEFAULT_PUSH_REMOTE = 'origin'
const FORK_SOURCE_REMOTE = 'upstream'
const CONVENTIONAL_BASE_BRANCHES = ['main', 'master']
const REMOTE_TIMEOUT_MS = 30_000
const HEADS = 'refs/heads/'
const REMOTE_SETTINGS = String.raw`^(remote\..+\.url|branch\..+\.(remote|merge))$`

/** As they are written: `git remote` would show addresses that the user has others put in place of. */
async function readRemoteSettings(cwd: string): Promise<(key: string) => string | null> {
  const args = ['config', '-z', '--get-regexp', REMOTE_SETTINGS]
  // Git fails when there are none.
  const output = await runGit(args, cwd).then(
    ({ stdout }) => stdout,
    () => '',
  )
  const settings = new Map(
    output.split('\0').map((entry) => {
      const end = entry.indexOf('\n')
      return end < 0 ? [entry, ''] : [entry.slice(0, end), entry.slice(end + 1).trim()]
    }),
  )
  return (key) => settings.get(key) || null
}

async function recordedDefaultBranch(cwd: string, remote: string): Promise<string | null> {
  // Says nothing of a branch that is gone, as after the remote has given it another name.
  const args = ['for-each-ref', '--format=%(symref)', `refs/remotes/${remote}/HEAD`]
  const ref = await gitValue(args, cwd).catch(() => '')
  const own = `refs/remotes/${remote}/`
  return ref.startsWith(own) ? ref.slice(own.length) : null
}

async function conventionalBaseBranch(cwd: string, remote: string): Promise<string | null> {
  const refs = CONVENTIONAL_BASE_BRANCHES.map((name) => `refs/remotes/${remote}/${name}`)
  const known = await gitValue(['for-each-ref', '--format=%(refname)', ...refs], cwd).catch(
    () => '',
  )
  const names = known.split(/\r?\n/)
  return CONVENTIONAL_BASE_BRANCHES.find((_, index) => names.includes(refs[index]!)) ?? null
}

/** What the remote says itself, which a clone may never have written down. */
async function askDefaultBranch(cwd: string, remote: string): Promise<string | null> {
  const args = ['ls-remote', '--symref', '--', remote, 'HEAD']
  const { stdout } = await execGit(args, cwd, { timeoutMs: REMOTE_TIMEOUT_MS })
  return /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(stdout)?.[1] ?? null
}

/** For those who must not push to it by mistake: fails when the remote can't be asked. */
export async function findBaseBranch(cwd: string, branch: string): Promise<string | null> {
  const { baseRemote, pushRemote, baseBranch } = await readBranchRoute(cwd, branch)
  const remote =
    [baseRemote, pushRemote].find((name) => name && name !== '.') ?? DEFAULT_PUSH_REMOTE
  return (
    (await recordedDefaultBranch(cwd, remote)) ??
    (await askDefaultBranch(cwd, remote)) ??
    baseBranch
  )
}

export async function readBranchRoute(cwd: string, branch: string | null): Promise<BranchRoute> {
  const setting = await readRemoteSettings(cwd)
  const urlOf = (remote: string | null) => remote && setting(`remote.${remote}.url`)
  const repoOf = (remote: string | null) => githubRepoFromRemote(urlOf(remote))

  const ownRemote = branch && setting(`branch.${branch}.remote`)
  const merge = (branch && setting(`branch.${branch}.merge`)) ?? ''
  const upstream =
    ownRemote && merge.startsWith(HEADS)
      ? { remote: ownRemote, branch: merge.slice(HEADS.length) }
      : null
  const baseRemote = urlOf(FORK_SOURCE_REMOTE) ? FORK_SOURCE_REMOTE : (upstream?.remote ?? null)
  const pushRemote = ownRemote ?? (urlOf(DEFAULT_PUSH_REMOTE) ? DEFAULT_PUSH_REMOTE : null)

  const defaults = new Map<string, Promise<string | null>>()
  const recordedDefault = (remote: string) => {
    if (!defaults.has(remote)) defaults.set(remote, recordedDefaultBranch(cwd, remote))
    return defaults.get(remote)!
  }

  /** A topic that tracks the branch it was started from must not be pushed onto that. */
  async function tracksItsBase({ remote, branch: tracked }: UpstreamRef): Promise<boolean> {
    if (tracked === branch || CONVENTIONAL_BASE_BRANCHES.includes(branch ?? '')) return false
    const recorded = await recordedDefault(remote)
    return (recorded === null ? CONVENTIONAL_BASE_BRANCHES : [recorded]).includes(tracked)
  }
  async function baseBranchOf(remote: string | null): Promise<string | null> {
    if (remote === null || remote === '.') return null
    return (await recordedDefault(remote)) ?? conventionalBaseBranch(cwd, remote)
  }
  const [tracksBase, baseBranch] = await Promise.all([
    upstream !== null && tracksItsBase(upstream),
    baseBranchOf(baseRemote),
  ])
  const pushTarget = tracksBase ? null : upstream
  return {
    pushTarget,
    pushRemote,
    baseRemote,
    baseBranch,
    baseRepo: repoOf(baseRemote),
    headRepo: repoOf(ownRemote ?? DEFAULT_PUSH_REMOTE) ?? repoOf(DEFAULT_PUSH_REMOTE),
    headBranch: pushTarget?.branch ?? branch,
    pullRequestRepo: repoOf(baseRemote ?? pushRemote),
  }
}
