import { t } from '../../shared/i18n'
import type { OpenPullRequest, PullRequestOptions, PullRequestResult } from '../../shared/types/git'
import { isRecord, messageOf, parseRecord } from '../../shared/values'
import { askDefaultBranch, type BranchRoute, readBranchRoute } from './branch-route'
import { assertSeenBranch, readCheckoutState } from './checkout-state'
import { ExpiringLookupCache } from './expiring-cache'
import { extractGitHubPullRequestUrl, pullRequestNumberFromUrl, repositoryOwner } from './github'
import { readPublication } from './publication'
import { runGh } from './run-gh'

const OPEN_PULL_REQUEST_CACHE_TTL_MS = 60_000
const OPEN_PULL_REQUEST_LOOKUP_TIMEOUT_MS = 10_000
const OPEN_PULL_REQUEST_LOOKUP_LIMIT = 20
const MAX_ARGUMENT_BYTES = 8000

type PullRequestRoute = Pick<BranchRoute, 'baseRepo' | 'headRepo' | 'headBranch'>

/** The only question of the status that goes over the network. */
const openPullRequests = new ExpiringLookupCache<OpenPullRequest | null>(
  OPEN_PULL_REQUEST_CACHE_TTL_MS,
)

const cacheKey = ({ baseRepo, headRepo, headBranch }: PullRequestRoute) =>
  JSON.stringify([baseRepo, headRepo, headBranch])

/** Of one name there may be branches of several owners. */
function pickPullRequest(rows: unknown, owner: string | null): OpenPullRequest | null {
  if (!Array.isArray(rows)) return null
  for (const row of rows) {
    if (!isRecord(row)) continue
    const { number, url, headRepositoryOwner } = row
    if (typeof number !== 'number' || typeof url !== 'string') continue
    const login = isRecord(headRepositoryOwner) ? headRepositoryOwner.login : undefined
    const isForeign =
      owner !== null && typeof login === 'string' && login.toLowerCase() !== owner.toLowerCase()
    if (!isForeign) return { number, url }
  }
  return null
}

/** Null also when GitHub can't be asked. An answer holds for a while, unless a fresh one is wanted. */
export async function findOpenPullRequest(
  cwd: string,
  route: PullRequestRoute,
  isFresh = false,
): Promise<OpenPullRequest | null> {
  const { baseRepo, headRepo, headBranch } = route
  if (!baseRepo || !headBranch) return null
  const args = ['pr', 'list', '--repo', baseRepo, '--head', headBranch, '--state', 'open']
  args.push('--json', 'number,url,headRepositoryOwner')
  args.push('--limit', String(OPEN_PULL_REQUEST_LOOKUP_LIMIT))
  if (isFresh) openPullRequests.delete(cacheKey(route))
  return openPullRequests.get(cacheKey(route), async () => {
    try {
      const output = await runGh(args, cwd, {
        timeoutMs: OPEN_PULL_REQUEST_LOOKUP_TIMEOUT_MS,
      })
      return pickPullRequest(JSON.parse(output), repositoryOwner(headRepo))
    } catch {
      return null
    }
  })
}

/** A long text doesn't fit a command line: 32 KB on Windows, 128 KB on Linux. */
const describe = (body: string) =>
  Buffer.byteLength(body) > MAX_ARGUMENT_BYTES
    ? { args: ['--body-file', '-'], input: body }
    : { args: ['--body', body], input: undefined }

/** As the remote names it now, else as this clone remembers it. */
async function findDefaultBase(
  cwd: string,
  { baseRemote, baseBranch }: BranchRoute,
): Promise<string | null> {
  if (!baseRemote || baseRemote === '.') return baseBranch
  return (await askDefaultBranch(cwd, baseRemote).catch(() => null)) ?? baseBranch
}

export async function createPullRequest(
  cwd: string,
  options: PullRequestOptions,
  seenBranch?: string,
): Promise<PullRequestResult> {
  const title = options.title.trim()
  if (!title) throw new Error(t('errors.git.pullRequestTitleRequired'))
  const state = await readCheckoutState(cwd)
  assertSeenBranch(state, seenBranch)
  const { branch, dirtyTrackedFiles } = state
  if (dirtyTrackedFiles > 0) throw new Error(t('errors.git.commitBeforePullRequest'))
  const route = await readBranchRoute(cwd, branch)
  const { hasUpstream, ahead } = await readPublication(cwd, state, route)
  if (!hasUpstream || ahead > 0) throw new Error(t('errors.git.pushBeforePullRequest'))
  if (!branch) throw new Error(t('errors.git.namedBranchRequired'))

  // What was true a minute ago is not good enough to open a second one.
  const open = await findOpenPullRequest(cwd, route, true)
  if (open) throw new Error(t('errors.git.pullRequestExists', { ...open }))
  const base = options.base?.trim() || (await findDefaultBase(cwd, route))
  if (!base) throw new Error(t('errors.git.pullRequestBaseMissing'))

  const owner = repositoryOwner(route.headRepo)
  const head = owner ? `${owner}:${route.headBranch}` : route.headBranch!
  const { args: bodyArgs, input } = describe(options.body.trim())
  const args = ['pr', 'create']
  if (route.baseRepo) args.push('--repo', route.baseRepo)
  args.push('--base', base, '--head', head, '--title', title, ...bodyArgs)
  if (options.draft) args.push('--draft')
  // Also when it failed: GitHub may have made it all the same.
  const output = await runGh(args, cwd, { input }).finally(() =>
    openPullRequests.delete(cacheKey(route)),
  )

  // Other addresses may stand there too, such as that of a newer release of the program.
  const url = extractGitHubPullRequestUrl(output)
  const number = url && pullRequestNumberFromUrl(url)
  if (url && number) openPullRequests.set(cacheKey(route), { number, url })
  return { url, output }
}

export async function resolvePullRequestHeadBranch(
  cwd: string,
  url: string,
): Promise<string | null> {
  const output = await runGh(['pr', 'view', url, '--json', 'headRefName'], cwd)
  const headRefName = parseRecord(output)?.headRefName
  return (typeof headRefName === 'string' && headRefName.trim()) || null
}

export async function readPullRequestBody(cwd: string, url: string): Promise<string> {
  const output = await runGh(['pr', 'view', url, '--json', 'body'], cwd)
  const body = parseRecord(output)?.body
  // Whoever writes it back would else delete what its author wrote.
  if (typeof body !== 'string') throw new Error(`gh pr view: ${output}`)
  return body
}

export async function updatePullRequestBody(cwd: string, url: string, body: string): Promise<void> {
  try {
    const { args, input } = describe(body)
    await runGh(['pr', 'edit', url, ...args], cwd, { input })
  } catch (error) {
    // Older releases ask for a kind of board that GitHub has given up, and fail.
    const [, repo, number] = /github\.com\/([^/]+\/[^/]+)\/pull\/(\d+)/i.exec(url) ?? []
    if (!repo || !messageOf(error).includes('projectCards')) throw error
    const path = `repos/${repo}/pulls/${number}`
    await runGh(['api', '--method', 'PATCH', path, '--field', 'body=@-'], cwd, { input: body })
  }
}
