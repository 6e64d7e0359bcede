import type { RepoShipResult } from '../../../shared/types/git'
import { messageOf } from '../../../shared/values'
import { readPullRequestBody, updatePullRequestBody } from '../pull-requests'

export interface LinkedPullRequest {
  name: string
  url: string
  workPath: string
}

const LINKED_PULL_REQUESTS_START = '<!-- vell-desktop:linked-pull-requests -->'
const LINKED_PULL_REQUESTS_HEADING = '### Linked pull requests'
const LINKED_PULL_REQUESTS_END = '<!-- /vell-desktop:linked-pull-requests -->'

/** The body without our section. An author may have taken one of its ends away: then all is theirs. */
function authorsText(body: string): string {
  const start = body.lastIndexOf(LINKED_PULL_REQUESTS_START)
  const end = start < 0 ? -1 : body.indexOf(LINKED_PULL_REQUESTS_END, start)
  if (end < 0) return body.trim()
  return (body.slice(0, start) + body.slice(end + LINKED_PULL_REQUESTS_END.length)).trim()
}

export function withLinkedPullRequests(
  body: string,
  links: readonly Pick<LinkedPullRequest, 'name' | 'url'>[],
): string {
  const text = authorsText(body)
  if (links.length === 0) return text
  const section = [
    LINKED_PULL_REQUESTS_START,
    LINKED_PULL_REQUESTS_HEADING,
    ...links.map(({ name, url }) => `- ${name}: ${url}`),
    LINKED_PULL_REQUESTS_END,
  ].join('\n')
  return text ? `${text}\n\n${section}` : section
}

/** Has each name all others. Answers where that failed. */
export async function linkPullRequests(
  pullRequests: readonly LinkedPullRequest[],
): Promise<RepoShipResult[]> {
  if (pullRequests.length < 2) return []
  const failures: RepoShipResult[] = []
  for (const { name, url, workPath } of pullRequests) {
    try {
      const body = await readPullRequestBody(workPath, url)
      const others = pullRequests.filter((other) => other.url !== url)
      const linked = withLinkedPullRequests(body, others)
      if (linked !== body) await updatePullRequestBody(workPath, url, linked)
    } catch (error) {
      const failure = { failedStep: 'link' as const, error: messageOf(error), pullRequestUrl: url }
      failures.push({ name, outcome: 'failed', ...failure })
    }
  }
  return failures
}
