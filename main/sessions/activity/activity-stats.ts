import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { inTurn } from '../../../shared/in-turn'
import type { ActivityStats } from '../../../shared/types/sessions'
import { getGuiDataPath } from '../../base/data-dir'
import { JsonFile } from '../../base/json-file'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { readLines } from '../read-lines'
import { allSessionFilePaths, sessionIdOf } from '../session-folders'
import { getSessionRoots } from '../session-roots'
import { dayKeyBefore } from './days'
import { readModelNames } from './model-names'
import { parseSessionContent } from './session-activity'
import {
  activityFromFile,
  activityToFile,
  isActivityFile,
  isWholeActivityFile,
  type SessionActivityEntry,
  type StoredActivity,
} from './stored-activity'
import { aggregateActivity } from './summary'

const STORE_FILE_NAME = 'activity-stats.json'
const RETENTION_DAYS = 400
const SAVE_DEBOUNCE_MS = 2000
const STAT_CONCURRENCY = 24

interface ActivityStatsOptions {
  sessionRoots?: string[]
  storePath?: string
  modelsPath?: string
}

const modifiedAt = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  )

const newestDay = ({ days }: SessionActivityEntry): string => Object.keys(days).sort().at(-1) ?? ''

/**
 * What was done on each day of each session, kept beyond the session's own file. Session files are
 * read once for each change, one after the other and line by line, so that nobody waits for it.
 */
export class ActivityStatsStore {
  private file: JsonFile | undefined
  private loading: Promise<StoredActivity> | undefined
  private readonly scanInTurn = inTurn()
  private isDirty = false
  private saving: Promise<void> = Promise.resolve()
  private saveTimer: NodeJS.Timeout | undefined
  /** Files without a day worth keeping, by the time when they were read: they need no second look. */
  private readonly passedOver = new Map<string, number>()

  constructor(private readonly options: ActivityStatsOptions = {}) {}

  async computeStats(now = new Date()): Promise<ActivityStats> {
    await this.refresh(now)
    const { sessions, modelNames } = await this.load()
    return aggregateActivity(sessions, modelNames, now)
  }

  /** Takes in what changed since the last scan. Scans wait for each other, so none reads twice. */
  refresh(now = new Date()): Promise<void> {
    return this.scanInTurn(() => this.scan(now))
  }

  /**
   * For the end of the application: what can't be read in the given time, the next start reads. A
   * synchronous scan would hold the window's last moments for as long as it takes.
   */
  async flush(patienceMs = 1000): Promise<void> {
    await Promise.race([this.refresh(), sleep(patienceMs, undefined, { ref: false })])
    await this.save()
  }

  /** Keeps the numbers of a session whose file is about to go. */
  async captureBeforeDelete(sessionPath: string): Promise<void> {
    const { sessions } = await this.load()
    const entry = await this.readChanged(sessions, sessionPath, await modifiedAt(sessionPath))
    if (entry) this.keep(sessions, entry)
    await this.save()
  }

  private async scan(now: Date): Promise<void> {
    const store = await this.load()
    // Files of one name share an entry, which the last of them fills.
    const files = new Map<string, string>()
    for (const root of this.options.sessionRoots ?? getSessionRoots()) {
      for (const path of await allSessionFilePaths(root)) files.set(sessionIdOf(path), path)
    }
    const paths = [...files.values()]
    const times = await mapWithConcurrency(paths, STAT_CONCURRENCY, modifiedAt)
    for (const [index, path] of paths.entries()) {
      const known = store.sessions.get(sessionIdOf(path))
      const entry = await this.readChanged(store.sessions, path, times[index]!)
      // A deletion may have kept a later state meanwhile.
      if (entry && store.sessions.get(sessionIdOf(path)) === known) this.keep(store.sessions, entry)
    }
    await this.updateModelNames(store)
    this.prune(store, now)
    this.scheduleSave()
  }

  /** Null for a file that is known as it is, or can't be read: what was known of it stays. */
  private async readChanged(
    sessions: StoredActivity['sessions'],
    filePath: string,
    mtimeMs: number | null,
  ): Promise<SessionActivityEntry | null> {
    const known = sessions.get(sessionIdOf(filePath))
    const isKnown = known?.filePath === filePath && known.mtimeMs === mtimeMs
    if (mtimeMs === null || isKnown || this.passedOver.get(filePath) === mtimeMs) return null
    try {
      return { filePath, mtimeMs, days: await parseSessionContent(readLines(filePath)) }
    } catch {
      return null
    }
  }

  private keep(sessions: StoredActivity['sessions'], entry: SessionActivityEntry): void {
    sessions.set(sessionIdOf(entry.filePath), entry)
    this.isDirty = true
  }

  private async updateModelNames({ modelNames }: StoredActivity): Promise<void> {
    for (const [id, name] of new Map(await readModelNames(this.options.modelsPath))) {
      if (modelNames.get(id) === name) continue
      modelNames.set(id, name)
      this.isDirty = true
    }
  }

  private prune({ sessions }: StoredActivity, now: Date): void {
    const cutoff = dayKeyBefore(now, RETENTION_DAYS)
    for (const [sessionId, entry] of sessions) {
      if (newestDay(entry) >= cutoff) continue
      sessions.delete(sessionId)
      this.passedOver.set(entry.filePath, entry.mtimeMs)
      this.isDirty = true
    }
  }

  private load(): Promise<StoredActivity> {
    this.loading ??= this.storeFile()
      .read(isActivityFile, isWholeActivityFile)
      .then((file) => {
        const { isUpgraded, ...store } = activityFromFile(file)
        this.isDirty ||= isUpgraded
        return store
      })
    return this.loading
  }

  /** Opened at first use: the data directory is fixed after this module has loaded. */
  private storeFile(): JsonFile {
    const path = this.options.storePath ?? getGuiDataPath(STORE_FILE_NAME)
    this.file ??= new JsonFile(path, 'Failed to save activity stats')
    return this.file
  }

  private scheduleSave(): void {
    if (!this.isDirty || this.saveTimer) return
    this.saveTimer = setTimeout(() => void this.save(), SAVE_DEBOUNCE_MS).unref()
  }

  /** Settles once everything known by now is written, or has failed to be. */
  private save(): Promise<void> {
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
    if (this.isDirty) {
      this.isDirty = false
      this.saving = this.write()
    }
    return this.saving
  }

  private async write(): Promise<void> {
    const isSaved = await this.storeFile().write(activityToFile(await this.load()))
    if (!isSaved) this.isDirty = true
  }
}

export const activityStatsStore = new ActivityStatsStore()
