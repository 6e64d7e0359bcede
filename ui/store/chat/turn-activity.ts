import { isWorking } from '../../../shared/agent/activity'
import type { AppStore } from '../store'

let startedAt = 0
let lastEventAt = 0

/** When the chat began to show the turn and when its agent was last heard of. */
export function turnActivityTimes(): { startedAt: number; lastEventAt: number } {
  return { startedAt, lastEventAt }
}

/** A turn joined midway started before the chat showed it. */
export function joinedTurnStart({
  reattachedMidTurn,
  activeSessionRuntimeId,
  sessionRuntimes,
}: AppStore): number | undefined {
  const runtime = sessionRuntimes[activeSessionRuntimeId ?? '']
  return reattachedMidTurn && runtime && isWorking(runtime) ? runtime.workingSince : undefined
}

export function noteTurnStart(): void {
  startedAt = lastEventAt = Date.now()
}

export function noteAgentEvent(): void {
  lastEventAt = Date.now()
}
