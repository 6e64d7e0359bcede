/*
 * Turns daily activity into what the charts draw: weeks of cells, shade levels, bars of summed
 * tokens and short texts. The functions keep no state and expect the days in date order without
 * gaps, since positions in the list stand for positions in time.
 */
import type { ActivityDay, TokenUsage } from '../../../shared/types/sessions'

const DAYS_PER_WEEK = 7
const INTENSITY_LEVELS = 4
const MAX_BARS = 26
/**
 * Largest first, because formatCompact takes the first unit that the value reaches.
 */
const UNITS = [
  [1_000_000_000, 'B'],
  [1_000_000, 'M'],
  [1000, 'k'],
] as const

export const cacheTokenUsage = ({ cacheRead, cacheWrite }: TokenUsage): number =>
  cacheRead + cacheWrite

export const totalTokenUsage = (usage: TokenUsage): number =>
  usage.input + usage.output + cacheTokenUsage(usage)

export interface DayCell {
  date: string
  count: number
}

/** Columns of seven, Sunday first; null pads the first and the last week. */
export function buildWeeks(cells: DayCell[]): (DayCell | null)[][] {
  const [first] = cells
  if (!first) return []
  // getUTCDay is 0 on a Sunday, so it equals the number of empty cells needed: a Thursday gets 4.
  // Only the first date is looked at.
  const padded: (DayCell | null)[] = [...Array(dayOf(first.date).getUTCDay()).fill(null), ...cells]
  while (padded.length % DAYS_PER_WEEK > 0) padded.push(null)
  return Array.from({ length: padded.length / DAYS_PER_WEEK }, (_, week) =>
    padded.slice(week * DAYS_PER_WEEK, (week + 1) * DAYS_PER_WEEK),
  )
}

/** From 0, nothing at all, to 4, the busiest quarter. */
export function intensityLevel(count: number, max: number): number {
  if (count <= 0 || max <= 0) return 0
  // Rounding up gives even the smallest count a shade: 1 of 100 is ceil(0.04) = 1. The cap holds
  // when count exceeds max.
  return Math.min(INTENSITY_LEVELS, Math.ceil((INTENSITY_LEVELS * count) / max))
}

export interface TokenBucket {
  label: string
  total: number
  byModel: Map<string, number>
}

/** Few enough bars to tell apart, from the first day on which any token was used. */
export function bucketTokens(days: ActivityDay[], language: string): TokenBucket[] {
  const start = days.findIndex(({ tokens }) => tokens !== 0)
  // findIndex gives -1 when no day has tokens, and slice(-1) would then keep the last day.
  const used = start < 0 ? [] : days.slice(start)
  // At least 1, so that an empty list isn't divided by zero below. 90 days give ceil(90 / 26) = 4
  // days a bar.
  const size = Math.max(1, Math.ceil(used.length / MAX_BARS))
  return Array.from({ length: Math.ceil(used.length / size) }, (_, index) => {
    const run = used.slice(index * size, (index + 1) * size)
    // A Map takes any model name as a key, even __proto__, which a plain object would treat
    // specially.
    const byModel = new Map<string, number>()
    for (const [model, tokens] of run.flatMap((day) => Object.entries(day.tokensByModel))) {
      byModel.set(model, (byModel.get(model) ?? 0) + tokens)
    }
    return {
      label: formatShortDate(run[0]!.date, language),
      total: run.reduce((sum, { tokens }) => sum + tokens, 0),
      byModel,
    }
  })
}

export function formatCompact(value: number): string {
  // Below 1000 no unit is found, and the empty array leaves both names undefined.
  const [unit, letter] = UNITS.find(([least]) => value >= least) ?? []
  return unit ? `${(value / unit).toFixed(1)}${letter}` : String(value)
}

/**
 * Only the hour is printed, so the date doesn't matter.
 */
export const formatHour = (hour: number, language: string): string =>
  new Intl.DateTimeFormat(language, { hour: 'numeric', timeZone: 'UTC' }).format(
    Date.UTC(2024, 0, 15, hour),
  )

const formatShortDate = (date: string, language: string): string =>
  new Intl.DateTimeFormat(language, { month: 'short', day: 'numeric', timeZone: 'UTC' }).format(
    dayOf(date),
  )

/** Calendar days are counted in UTC, where each has 24 hours. */
const dayOf = (date: string): Date => new Date(`${date}T00:00Z`)
