import { statSync } from 'node:fs'
import type { VellStartOptions } from '../../../shared/types/agent'
import { engineForBoundSession } from '../../sessions/session-roots'

/** Start options that go on with a tab's own session file, and with the agent that wrote it, unless they name another. */
export function bindOwnSession(
  ownFile: string | null,
  options: VellStartOptions,
): VellStartOptions {
  let bound = options
  if (ownFile && !options.sessionPath && !options.forkSessionPath) {
    bound = statSync(ownFile, { throwIfNoEntry: false })?.size
      ? { sessionPath: ownFile, ...options }
      : // A file without a word, as a full disk leaves it, means a fresh session, not whichever was last in the folder.
        { ...options, continueSession: false }
  }
  const engine = bound.engine ?? engineForBoundSession(bound)
  return engine ? { ...bound, engine } : bound
}
