import type { CommitMessageSuggestion } from '../../../shared/types/git'

type CommitMessageFailure = NonNullable<CommitMessageSuggestion['error']>

export class CommitMessageGenerationError extends Error {
  override readonly name = 'CommitMessageGenerationError'

  constructor(
    readonly code: CommitMessageFailure,
    /** For the log. */
    readonly reason: string,
  ) {
    super(`Commit message generation failed: ${code}`)
  }
}

export const failed = (reason: string): CommitMessageGenerationError =>
  new CommitMessageGenerationError('generation-failed', reason)
