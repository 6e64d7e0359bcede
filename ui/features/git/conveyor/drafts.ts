export const PULL_REQUEST_BODY_TEMPLATE = '## Summary\n\n## Verification\n'

export interface PullRequestDraft {
  /** The one that the text describes; for another branch the draft is of no use. */
  branch: string | null
  title: string
  body: string
  base: string
}

interface Drafts {
  message?: string
  pullRequest?: PullRequestDraft
}

const byFolder = new Map<string, Drafts>()

/** What was written for a repository, until it has done its work or is cancelled. */
export const draftsOf = (folder: string): Drafts => byFolder.get(folder) ?? {}

export function keepDrafts(folder: string, drafts: Drafts): void {
  byFolder.set(folder, { ...draftsOf(folder), ...drafts })
}

/** For what has done its work. What was written since then stays. */
export function dropDraft<Kind extends keyof Drafts>(
  folder: string,
  kind: Kind,
  sent: Drafts[Kind],
): void {
  if (draftsOf(folder)[kind] === sent) keepDrafts(folder, { [kind]: undefined })
}
