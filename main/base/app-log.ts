import {
  appendFileSync,
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  statSync,
  truncateSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { AppLogEntry } from '../../shared/types/extensions'
import { getGuiDataPath } from './data-dir'
import { withoutCredentials } from './without-credentials'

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

/** The application's log, in a file of bounded size and the one before it. */
export class AppLog {
  private readonly logPathOverride: string | undefined
  private readonly now: () => number
  private readonly flushDelayMs: number
  private resolvedLogPath: string | undefined
  private pending: AppLogEntry[] = []
  private reportedCause: string | undefined
  private flushTimer: NodeJS.Timeout | undefined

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
    const entry: AppLogEntry = {
      ts: this.now(),
      level,
      scope,
      message: withoutCredentials(message),
    }
    const described = describeLogDetail(detail)
    if (described !== undefined) entry.detail = withoutCredentials(described)
    this.pending.push(entry)
    this.flushTimer ??= setTimeout(() => this.flushSync(), this.flushDelayMs).unref()
  }

  /** The newest entries, also of earlier runs. */
  async getRecent(): Promise<AppLogEntry[]> {
    this.flushSync()
    const texts = await Promise.all(
      [this.rotatedPath(), this.logPath()].map((path) => readFile(path, 'utf8').catch(() => '')),
    )
    // What could not be written is still waiting.
    return [...texts.flatMap(parseLogLines), ...this.pending].slice(-RECENT_LIMIT)
  }

  flushSync(): void {
    clearTimeout(this.flushTimer)
    this.flushTimer = undefined
    if (this.pending.length === 0) return
    try {
      const path = this.logPath()
      mkdirSync(dirname(path), { recursive: true })
      this.rotateIfNeeded()
      appendWhole(path, serialize(this.pending))
      this.pending = []
      this.reportedCause = undefined
    } catch (error) {
      this.reportFailure(error)
    }
  }

  private rotatedPath(): string {
    return `${this.logPath()}.1`
  }

  private rotateIfNeeded(): void {
    try {
      const path = this.logPath()
      if (statSync(path).size > MAX_LOG_BYTES) renameSync(path, this.rotatedPath())
    } catch {
      // No file yet, or it can't be moved: the append goes ahead.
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
