import { runProcess } from '../base/run-process'

const PULL_REQUEST_URL = /https?:\/\/github\.com\/[^\s/]+\/[^\s/]+\/pull\/\d+/i
const GH_TIMEOUT_MS = 30_000

export function extractGitHubPullRequestUrl(text: string): string | null {
  return PULL_REQUEST_URL.exec(text)?.[0] ?? null
}

export async function resolvePullRequestHeadBranch(
  cwd: string,
  url: string,
): Promise<string | null> {
  const args = ['pr', 'view', url, '--json', 'headRefName']
  const result = await runProcess('gh', args, { cwd, timeoutMs: GH_TIMEOUT_MS })
  if (result.code !== 0) throw new Error(result.stderr.trim() || 'gh pr view failed')
  try {
    const { headRefName } = JSON.parse(result.stdout) as { headRefName?: unknown }
    return (typeof headRefName === 'string' && headRefName.trim()) || null
  } catch {
    return null
  }
}
