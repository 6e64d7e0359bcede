import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { type ActivityDays, addTokens, noTokens } from './session-activity'

const STORE_VERSION = 2
/** No file has this time: it makes the next scan read the session again. */
const STALE_MTIME_MS = -1

export interface SessionActivityEntry {
  filePath: string
  mtimeMs: number
  days: ActivityDays
}

/** What `activity-stats.json` holds. */
export interface StoredActivity {
  sessions: Map<string, SessionActivityEntry>
  modelNames: Map<string, string>
}

type ActivityFile = Record<string, unknown> & { sessions: Record<string, unknown> }

export const isActivityFile = (value: unknown): value is ActivityFile =>
  isRecord(value) && isRecord(value.sessions)

const isRecordOf = (values: unknown, isRight: (value: unknown) => boolean) =>
  isRecord(values) && Object.values(values).every(isRight)

/** Earlier versions knew no hours. */
const isDay = (value: unknown) =>
  isRecord(value) &&
  Number.isFinite(value.messages) &&
  isRecordOf(value.models ?? {}, isRecord) &&
  isRecordOf(value.hours ?? {}, Number.isFinite)

const isEntry = (value: unknown): value is SessionActivityEntry =>
  isRecord(value) && isRecordOf(value.days, isDay)

/** Whether no entry will be left out. */
export const isWholeActivityFile = ({ sessions }: ActivityFile): boolean =>
  Object.values(sessions).every(isEntry)

/** Earlier versions counted fewer kinds of tokens. */
function upgraded(entry: SessionActivityEntry): SessionActivityEntry {
  const days = Object.entries(entry.days).map(([key, bucket]) => {
    const models = Object.entries(bucket.models ?? {}).map(([model, usage]) => {
      const complete = noTokens()
      addTokens(complete, usage ?? {})
      return [model, complete]
    })
    return [key, { ...bucket, models: Object.fromEntries(models) }]
  })
  return { ...entry, mtimeMs: STALE_MTIME_MS, days: Object.fromEntries(days) }
}

export function activityFromFile(file: ActivityFile | undefined): StoredActivity & {
  isUpgraded: boolean
} {
  const isUpgraded = file !== undefined && file.version !== STORE_VERSION
  const sessions = new Map<string, SessionActivityEntry>()
  for (const [sessionId, entry] of Object.entries(file?.sessions ?? {})) {
    if (isEntry(entry)) sessions.set(sessionId, isUpgraded ? upgraded(entry) : entry)
  }
  const names = Object.entries(isRecord(file?.modelNames) ? file.modelNames : {})
  const modelNames = new Map(names.filter((name): name is [string, string] => isString(name[1])))
  return { sessions, modelNames, isUpgraded }
}

export const activityToFile = ({ sessions, modelNames }: StoredActivity) => ({
  version: STORE_VERSION,
  sessions: Object.fromEntries(sessions),
  modelNames: Object.fromEntries(modelNames),
})
