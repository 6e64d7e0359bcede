import {
  appendFileSync,
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  statSync,
  truncateSync,
} from 'node:fs'
import { mkdir, rename, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { AppLogEntry } from '../../shared/types/extensions'
import { getGuiDataPath } from './data-dir'

const LOG_FILE_NAME = 'app-log.jsonl'
const RECENT_LIMIT = 200
const SAVE_DEBOUNCE_MS = 2000
const MAX_LOG_BYTES = 512 * 1024
const NEWLINE = 0x0a
const LEVELS = ['info', 'warn', 'error'] as const

export type { AppLogEntry }
export type AppLogLevel = AppLogEntry['level']

function isAppLogEntry(value: unknown): value is AppLogEntry {
  if (typeof value !== 'object' || value === null) return false
  const entry = value as Record<string, unknown>
  return (
    typeof entry.ts === 'number' &&
    LEVELS.includes(entry.level as AppLogLevel) &&
    typeof entry.scope === 'string' &&
    typeof entry.message === 'string' &&
    (entry.detail === undefined || typeof entry.detail === 'string')
  )
}

function describeLogDetail(detail: unknown): string | undefined {
  if (detail === undefined || detail === null) return undefined
  if (detail instanceof Error) return detail.stack ?? detail.message
  if (typeof detail === 'string') return detail
  try {
    return JSON.stringify(detail)
  } catch {
    return String(detail)
  }
}

export function parseLogLines(text: string): AppLogEntry[] {
  const entries: AppLogEntry[] = []
  for (const line of text.split('\n')) {
    if (!line.trim()) continue
    try {
      const value: unknown = JSON.parse(line)
      if (isAppLogEntry(value)) entries.push(value)
    } catch {
      // A line cut by a crash is no reason to lose the others.
    }
  }
  return entries
}

/** Takes back what a full disk left half written: the entries come again later. */
function appendWhole(path: string, text: string): void {
  const file = openSync(path, 'a+')
  try {
    const { size } = fstatSync(file)
    const last = Buffer.alloc(1)
    const isTorn = size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== NEWLINE
    try {
      appendFileSync(file, isTorn ? `\n${text}` : text)
    } catch (error) {
      truncateSync(path, size)
      throw error
    }
  } finally {
    closeSync(file)
  }
}

interface AppLogDeps {
  logPath?: string
  now?: () => number
  flushDelayMs?: number
}

const serialize = (entries: AppLogEntry[]) =>
  entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')

/** The application's log: recent entries in memory, all of them in a file of bounded size. */
export class AppLog {
  private readonly logPathOverride: string | undefined
  private readonly now: () => number
  private readonly flushDelayMs: number
  private resolvedLogPath: string | undefined
  private recent: AppLogEntry[] = []
  private pending: AppLogEntry[] = []
  private seeded = false
  private reportedCause: string | undefined
  private flushTimer: NodeJS.Timeout | undefined
  private writing: Promise<void> = Promise.resolve()

  constructor({ logPath, now = Date.now, flushDelayMs = SAVE_DEBOUNCE_MS }: AppLogDeps = {}) {
    this.logPathOverride = logPath
    this.now = now
    this.flushDelayMs = flushDelayMs
  }

  logPath(): string {
    this.resolvedLogPath ??= this.logPathOverride ?? getGuiDataPath(LOG_FILE_NAME)
    return this.resolvedLogPath
  }

  info(scope: string, message: string, detail?: unknown): void {
    this.log('info', scope, message, detail)
  }

  warn(scope: string, message: string, detail?: unknown): void {
    this.log('warn', scope, message, detail)
  }

  error(scope: string, message: string, detail?: unknown): void {
    this.log('error', scope, message, detail)
  }

  log(level: AppLogLevel, scope: string, message: string, detail?: unknown): void {
    this.ensureSeeded()
    const entry: AppLogEntry = { ts: this.now(), level, scope, message }
    const described = describeLogDetail(detail)
    if (described !== undefined) entry.detail = described
    this.recent.push(entry)
    if (this.recent.length > RECENT_LIMIT) this.recent = this.recent.slice(-RECENT_LIMIT)
    this.pending.push(entry)
    this.scheduleFlush()
  }

  getRecent(): AppLogEntry[] {
    this.ensureSeeded()
    return [...this.recent]
  }

  readPersisted(): AppLogEntry[] {
    try {
      return parseLogLines(readFileSync(this.logPath(), 'utf8'))
    } catch {
      return []
    }
  }

  flushAsync(): Promise<void> {
    this.writing = this.writing.then(() => this.writePending())
    return this.writing
  }

  flushSync(): void {
    clearTimeout(this.flushTimer)
    this.flushTimer = undefined
    if (this.pending.length === 0) return
    try {
      const path = this.logPath()
      mkdirSync(dirname(path), { recursive: true })
      this.rotateIfNeededSync()
      this.append(path)
    } catch (error) {
      this.reportFailure(error)
    }
  }

  private append(path: string): void {
    appendWhole(path, serialize(this.pending))
    this.pending = []
    this.reportedCause = undefined
  }

  private async writePending(): Promise<void> {
    if (this.pending.length === 0) return
    try {
      const path = this.logPath()
      await mkdir(dirname(path), { recursive: true })
      await this.rotateIfNeeded()
      // Taken in one step, so that the write at quit can neither repeat nor miss an entry.
      this.append(path)
    } catch (error) {
      this.reportFailure(error)
    }
  }

  private scheduleFlush(): void {
    if (this.flushTimer) return
    this.flushTimer = setTimeout(() => {
      this.flushTimer = undefined
      void this.flushAsync()
    }, this.flushDelayMs)
    this.flushTimer.unref()
  }

  private ensureSeeded(): void {
    if (this.seeded) return
    this.seeded = true
    this.recent = this.readPersisted().slice(-RECENT_LIMIT)
  }

  private async rotateIfNeeded(): Promise<void> {
    const path = this.logPath()
    try {
      if ((await stat(path)).size > MAX_LOG_BYTES) await rename(path, `${path}.1`)
    } catch {
      // No file yet, or it can't be moved: the append goes ahead.
    }
  }

  private rotateIfNeededSync(): void {
    const path = this.logPath()
    try {
      if (statSync(path).size > MAX_LOG_BYTES) renameSync(path, `${path}.1`)
    } catch {
      // As above.
    }
  }

  /** Every later write fails for the same cause until somebody mends it. */
  private reportFailure(error: unknown): void {
    const cause = (error as NodeJS.ErrnoException).code ?? String(error)
    if (cause === this.reportedCause) return
    this.reportedCause = cause
    console.error('[app-log] Failed to write log file:', error)
  }
}

export const appLog = new AppLog()
