import type { SessionStats } from '../../store/sessions/shown-session'

type ContextUsage = NonNullable<SessionStats['contextUsage']>

export const thousands = (count: number, decimals = 0): string =>
  `${(count / 1000).toFixed(decimals)}k`

/** As the agent gives it, without a bound. */
export const contextPercent = ({ percent }: ContextUsage): number =>
  typeof percent === 'number' && Number.isFinite(percent) ? Math.round(percent) : 0

/** For a bar that can't be more than full. */
export const usagePercent = (usage: ContextUsage | undefined): number =>
  usage ? Math.min(100, Math.max(0, contextPercent(usage))) : 0

export function usageTone(percent: number): 'success' | 'warning' | 'error' {
  if (percent > 80) return 'error'
  return percent > 60 ? 'warning' : 'success'
}
