export const PULL_REQUEST_BODY_TEMPLATE = '## Summary\n\n## Verification\n'

export interface PullRequestDraft {
  /** Of which the text tells: it is of no use to another one. */
  branch: string | null
  title: string
  body: string
  base: string
}

interface Drafts {
  message?: string
  pullRequest?: PullRequestDraft
}

const byWorkspace = new Map<string, Drafts>()

/** What was written, until it has done its work or is cancelled. */
export const draftsOf = (workspaceId: string): Drafts => byWorkspace.get(workspaceId) ?? {}

export function keepDrafts(workspaceId: string, drafts: Drafts): void {
  byWorkspace.set(workspaceId, { ...draftsOf(workspaceId), ...drafts })
}

/** For what has done its work. What was written since then stays. */
export function dropDraft<Kind extends keyof Drafts>(
  workspaceId: string,
  kind: Kind,
  sent: Drafts[Kind],
): void {
  if (draftsOf(workspaceId)[kind] === sent) keepDrafts(workspaceId, { [kind]: undefined })
}
