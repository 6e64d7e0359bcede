let startedAt = 0
let lastEventAt = 0
const workingSince = new Map<string, number>()

/** When the shown turn started and when its agent was last heard of. */
export function turnActivityTimes(): { startedAt: number; lastEventAt: number } {
  return { startedAt, lastEventAt }
}

/** A turn joined midway started when its runtime began to work. */
export function noteTurnStart(joinedRuntimeId: string | null): void {
  lastEventAt = Date.now()
  startedAt = (joinedRuntimeId && workingSince.get(joinedRuntimeId)) || lastEventAt
}

export function noteRuntimeWork(runtimeId: string, isWorking: boolean): void {
  if (!isWorking) workingSince.delete(runtimeId)
  else if (!workingSince.has(runtimeId)) workingSince.set(runtimeId, Date.now())
}

export function noteAgentEvent(): void {
  lastEventAt = Date.now()
}
