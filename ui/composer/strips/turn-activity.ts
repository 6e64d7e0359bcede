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
  isToolRunning: boolean,
): TurnActivity {
  const silent = Math.max(0, now - times.lastEventAt)
  return {
    elapsed: Math.max(0, now - times.startedAt),
    silent,
    isStalled: !isToolRunning && silent >= STALL_AFTER_MS,
  }
}
