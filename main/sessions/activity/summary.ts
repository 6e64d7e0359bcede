/*
 * Folds the activity buckets of many sessions into one row per day and one summary per range. The
 * day keys of the window are laid out first, each session's buckets are added to the total of
 * their day, and each range then merges the newest slice of those day totals, so the sessions are
 * walked only once. The order of the keys carries through: the map of totals keeps it, and both
 * the slices and the returned days rely on it being oldest first.
 */
import type {
  ActivityRangeKey,
  ActivityRangeSummary,
  ActivityStats,
  TokenUsage,
} from '../../../shared/types/sessions'
import { lastDayKeys } from './days'
import { type ActivityDays, addTokens, entryOf, noTokens } from './session-activity'

const WINDOW_DAYS = 365
/**
 * No count may exceed WINDOW_DAYS, because a range is a slice of that window and would otherwise
 * hold fewer days than its key says.
 */
const RANGE_DAYS: Record<ActivityRangeKey, number> = {
  '7': 7,
  '30': 30,
  '90': 90,
  '180': 180,
  '365': 365,
}
const HOURS = 24

interface DayTotal {
  messages: number
  sessions: Set<string>
  models: Map<string, TokenUsage>
  hours: number[]
}

const emptyTotal = (): DayTotal => ({
  messages: 0,
  sessions: new Set(),
  models: new Map(),
  hours: new Array(HOURS).fill(0),
})

const totalOf = ({ input, output, cacheRead, cacheWrite }: TokenUsage) =>
  input + output + cacheRead + cacheWrite

const sum = (values: Iterable<number>) => {
  let total = 0
  for (const value of values) total += value
  return total
}

const tokensOf = ({ models }: DayTotal) => sum([...models.values()].map(totalOf))

function totalsByDay(sessions: ReadonlyMap<string, { days: ActivityDays }>, keys: string[]) {
  // Every key gets a total up front, so days without activity still appear, as zeros, and a
  // range's length in days is exact.
  const totals = new Map(keys.map((key) => [key, emptyTotal()]))
  for (const [sessionId, { days }] of sessions) {
    for (const [key, bucket] of Object.entries(days)) {
      const total = totals.get(key)
      // Buckets of days outside the window have no total and are left out.
      if (!total) continue
      total.messages += bucket.messages
      total.sessions.add(sessionId)
      for (const [model, usage] of Object.entries(bucket.models ?? {})) {
        addTokens(entryOf(total.models, model, noTokens), usage)
      }
      for (const [hour, count] of Object.entries(bucket.hours ?? {})) {
        // Only the slots 0 to 23 exist; adding to another hour key would give NaN or widen the
        // array.
        if (total.hours[Number(hour)] !== undefined) total.hours[Number(hour)]! += count
      }
    }
  }
  return totals
}

/** Runs of active days among the last so many; the current one ends today. */
function computeStreaks(activeDayKeys: ReadonlySet<string>, today: Date, rangeDays: number) {
  let currentStreak = 0
  let longestStreak = 0
  let run = 0
  for (const [index, key] of lastDayKeys(today, rangeDays).entries()) {
    run = activeDayKeys.has(key) ? run + 1 : 0
    longestStreak = Math.max(longestStreak, run)
    // The run equals index + 1 only while every day since today was active. With today and
    // yesterday active and a gap before them, run goes 1, 2, 0 and the current streak stays 2;
    // with today idle it stays 0.
    if (run === index + 1) currentStreak = run
  }
  return { currentStreak, longestStreak }
}

/** Days come oldest first. */
function summarize(
  days: readonly (readonly [key: string, total: DayTotal])[],
  today: Date,
  modelNames: ReadonlyMap<string, string>,
): ActivityRangeSummary {
  const active = days.filter(([, { messages }]) => messages > 0)
  const range = emptyTotal()
  for (const [, total] of days) {
    range.messages += total.messages
    // A set, not a sum of daily counts: a session active on three days counts once.
    for (const sessionId of total.sessions) range.sessions.add(sessionId)
    for (const [model, usage] of total.models) {
      addTokens(entryOf(range.models, model, noTokens), usage)
    }
    for (const [hour, count] of total.hours.entries()) range.hours[hour]! += count
  }
  // On a tie, indexOf picks the earliest hour; a maximum of 0 means no hour was counted, and the
  // peak is null.
  const busiest = Math.max(...range.hours)
  return {
    sessions: range.sessions.size,
    messages: range.messages,
    totalTokens: tokensOf(range),
    activeDays: active.length,
    ...computeStreaks(new Set(active.map(([key]) => key)), today, days.length),
    peakHour: busiest > 0 ? range.hours.indexOf(busiest) : null,
    models: Array.from(range.models, ([model, usage]) => ({
      model,
      name: modelNames.get(model) ?? null,
      ...usage,
    })).sort((a, b) => totalOf(b) - totalOf(a)),
  }
}

export function aggregateActivity(
  sessions: ReadonlyMap<string, { days: ActivityDays }>,
  modelNames: ReadonlyMap<string, string>,
  now: Date,
): ActivityStats {
  // The keys arrive newest first, as the streaks need them; the slices below need the reverse.
  const keys = lastDayKeys(now, WINDOW_DAYS).reverse()
  const days = [...totalsByDay(sessions, keys)]
  const ranges = Object.entries(RANGE_DAYS).map(([key, count]) => [
    key,
    summarize(days.slice(-count), now, modelNames),
  ])
  return {
    days: days.map(([date, total]) => ({
      date,
      messages: total.messages,
      tokens: tokensOf(total),
      tokensByModel: Object.fromEntries(
        Array.from(total.models, ([model, usage]) => [model, totalOf(usage)]),
      ),
    })),
    ranges: Object.fromEntries(ranges),
  }
}
