const STALL_AFTER_MS = 30_000

export interface TurnActivity {
  elapsed: number
  /** Since the agent was last heard of. */
  silent: number
  isStalled: boolean
}

export function turnActivity(
  now: number,
  times: { startedAt: number; lastEventAt: number },
  /** A tool is at work, or the agent waits for the user. */
  isBusy: boolean,
): TurnActivity {
  const silent = Math.max(0, now - times.lastEventAt)
  return {
    elapsed: Math.max(0, now - times.startedAt),
    silent,
    isStalled: !isBusy && silent >= STALL_AFTER_MS,
  }
}
