import type { TokenUsage } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { parseLine, type SessionRecord } from '../session-records'
import { localDayKey } from './days'

/** One local day of one session. */
interface ActivityDayBucket {
  messages: number
  models: Record<string, TokenUsage>
  /** Messages by hour of the day, "0" to "23". */
  hours: Record<string, number>
}

export type ActivityDays = Record<string, ActivityDayBucket>

const TOKEN_COUNTERS = ['input', 'output', 'cacheRead', 'cacheWrite'] as const
const MESSAGE_RECORD_TYPE = 'message'
const MESSAGE_MARKER = `"${MESSAGE_RECORD_TYPE}"`

export const noTokens = (): TokenUsage => ({ input: 0, output: 0, cacheRead: 0, cacheWrite: 0 })

export function addTokens(sum: TokenUsage, usage: Partial<Record<keyof TokenUsage, unknown>>) {
  for (const counter of TOKEN_COUNTERS) {
    const count = Number(usage[counter])
    if (Number.isFinite(count)) sum[counter] += count
  }
}

/** Any name may be a model's, "constructor" too: hence maps. */
interface DayCount {
  messages: number
  models: Map<string, TokenUsage>
  hours: Map<string, number>
}

function modelUsage({ message }: SessionRecord): { model: string; usage: SessionRecord } | null {
  if (!isRecord(message) || message.role !== 'assistant') return null
  const { model, usage } = message
  return typeof model === 'string' && isRecord(usage) ? { model, usage } : null
}

export const entryOf = <Key, Value>(map: Map<Key, Value>, key: Key, create: () => Value): Value => {
  let value = map.get(key)
  if (value === undefined) {
    value = create()
    map.set(key, value)
  }
  return value
}

/** Counts the messages and tokens of a session file line by line. */
export async function parseSessionContent(
  lines: AsyncIterable<string> | Iterable<string>,
): Promise<ActivityDays> {
  const days = new Map<string, DayCount>()
  for await (const line of lines) {
    const record = line.includes(MESSAGE_MARKER) ? parseLine(line) : undefined
    if (!isRecord(record) || record.type !== MESSAGE_RECORD_TYPE) continue
    const time = new Date(typeof record.timestamp === 'string' ? record.timestamp : Number.NaN)
    if (Number.isNaN(time.getTime())) continue
    const day = entryOf(days, localDayKey(time), () => ({
      messages: 0,
      models: new Map(),
      hours: new Map(),
    }))
    const hour = String(time.getHours())
    day.messages++
    day.hours.set(hour, (day.hours.get(hour) ?? 0) + 1)
    const answer = modelUsage(record)
    if (answer) addTokens(entryOf(day.models, answer.model, noTokens), answer.usage)
  }
  return Object.fromEntries(
    Array.from(days, ([key, { messages, models, hours }]) => [
      key,
      { messages, models: Object.fromEntries(models), hours: Object.fromEntries(hours) },
    ]),
  )
}
