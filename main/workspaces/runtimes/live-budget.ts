import { isBusy } from '../../../shared/agent/activity'
import { isLive, type SessionRuntimeEntry } from './runtime-table'

export const MAX_LIVE_SESSION_RUNTIMES = 6

const isEvictable = (entry: SessionRuntimeEntry, activeRuntimeId: string | null): boolean =>
  entry.info.runtimeId !== activeRuntimeId &&
  !isBusy({ activity: entry.info.activity, owesAnswer: entry.manager.owesAnswer }) &&
  entry.startsInFlight === 0 &&
  entry.manager.getStatus().status === 'running'

/**
 * The runtimes to stop before one more agent starts: idle ones, the longest unused first.
 * Where too few are idle the limit gives way, never a turn whose result someone awaits.
 */
export function runtimesOverBudget(
  entries: SessionRuntimeEntry[],
  activeRuntimeId: string | null,
  incoming?: SessionRuntimeEntry,
  isSpared: (entry: SessionRuntimeEntry) => boolean = () => false,
): SessionRuntimeEntry[] {
  const others = entries.filter((entry) => entry !== incoming)
  const excess = others.filter(isLive).length - MAX_LIVE_SESSION_RUNTIMES + 1
  if (excess <= 0) return []
  return others
    .filter((entry) => isEvictable(entry, activeRuntimeId) && !isSpared(entry))
    .sort((a, b) => a.lastActiveAt - b.lastActiveAt)
    .slice(0, excess)
}
