import type { SessionRuntimeInfo } from '../types/workspace'

/** In the middle of a turn; a question to the user doesn't end it. */
export const isWorking = ({ activity }: Pick<SessionRuntimeInfo, 'activity'>): boolean =>
  activity === 'working' || activity === 'needs-approval'

/** Stopping its agent now would lose something that somebody waits for. */
export const isBusy = (runtime: Pick<SessionRuntimeInfo, 'activity' | 'owesAnswer'>): boolean =>
  isWorking(runtime) || runtime.owesAnswer === true
