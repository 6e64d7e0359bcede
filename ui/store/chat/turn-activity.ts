let startedAt = 0
let lastEventAt = 0

/** When the shown turn started and when its agent was last heard of. */
export function turnActivityTimes(): { startedAt: number; lastEventAt: number } {
  return { startedAt, lastEventAt }
}

export function noteTurnStart(): void {
  startedAt = lastEventAt = Date.now()
}

export function noteAgentEvent(): void {
  lastEventAt = Date.now()
}
