import type { TeamStartErrorCode } from '../../../shared/types/teams'

/** Why a team could not start; the page has the words. */
export class TeamStartError extends Error {
  override readonly name = 'TeamStartError'

  constructor(
    readonly code: TeamStartErrorCode,
    readonly detail?: string,
  ) {
    super(code)
  }
}
