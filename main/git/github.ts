const GITHUB_REMOTE = new RegExp(
  [
    // An address of any scheme, or the short form of SSH; the host's name counts as a whole.
    String.raw`^(?:(?:https?|ssh|git|git\+ssh)://(?:[^/\s]*@)?(?:www\.)?github\.com(?::\d+)?/`,
    String.raw`|(?:[^/:\s]+@)?github\.com:)`,
    String.raw`([^/\s]+/[^/\s]+)$`,
  ].join(''),
  'i',
)
const PULL_REQUEST_URL = /https?:\/\/github\.com\/[^\s/]+\/[^\s/]+\/pull\/(\d+)/i

/** The "owner/repo" that a remote's address leads to; null where it is kept elsewhere. */
export function githubRepoFromRemote(url: string | null): string | null {
  return GITHUB_REMOTE.exec(url?.trim().replace(/\.git$/, '') ?? '')?.[1] ?? null
}

export const repositoryOwner = (repo: string | null): string | null => repo?.split('/')[0] || null

export function extractGitHubPullRequestUrl(text: string): string | null {
  return PULL_REQUEST_URL.exec(text)?.[0] ?? null
}

export function pullRequestNumberFromUrl(url: string): number | null {
  const digits = PULL_REQUEST_URL.exec(url)?.[1]
  return digits === undefined ? null : Number(digits)
}
