import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { type Message, messageText } from './messages'

export interface Entry {
  type: string
  id?: string
  parentId?: string | null
  timestamp?: string
  message?: Message
  [field: string]: unknown
}

interface Header {
  type: 'session'
  id: string
  timestamp: string
  cwd: string
  parentSession?: string
}

function newHeader(cwd: string, parentSession?: string | null): Header {
  const header: Header = {
    type: 'session',
    id: randomUUID(),
    timestamp: new Date().toISOString(),
    cwd,
  }
  if (parentSession) header.parentSession = parentSession
  return header
}

function parseEntries(text: string): Entry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    try {
      const value = JSON.parse(line.trim())
      return value && typeof value === 'object' && !Array.isArray(value) ? [value] : []
    } catch {
      return []
    }
  })
}

/**
 * One conversation: a tree of entries whose current branch ends at `leaf`, kept in a file of
 * JSON lines. A new file is written with its first message or name, so that looking at an
 * empty chat leaves nothing behind.
 */
export class Session {
  private readonly waiting: string[] = []
  private written = false

  private constructor(
    readonly file: string | null,
    readonly header: Header,
    readonly entries: Entry[],
  ) {}

  /** Without a folder the session lives in memory only. */
  static create(folder: string | null, cwd: string, parentSession?: string | null): Session {
    const header = newHeader(cwd, parentSession)
    const stamp = header.timestamp.replace(/[:.]/g, '-')
    const file = folder && join(folder, `${stamp}_${header.id}.jsonl`)
    return Session.startFile(file, header)
  }

  static open(path: string, cwd: string): Session {
    const file = resolve(path)
    if (!existsSync(file)) return Session.startFile(file, newHeader(cwd))
    const text = readFileSync(file, 'utf8')
    const entries = parseEntries(text)
    const header = entries.find((entry) => entry.type === 'session' && typeof entry.id === 'string')
    if (!header) throw new Error(`Not a session file: ${file}`)
    const session = new Session(
      file,
      header as unknown as Header,
      entries.filter((entry) => entry.type !== 'session'),
    )
    session.written = true
    // A line that a crash cut short must not swallow the next one.
    if (!text.endsWith('\n')) session.waiting.push('')
    return session
  }

  private static startFile(file: string | null, header: Header): Session {
    const session = new Session(file, header, [])
    session.waiting.push(JSON.stringify(header))
    return session
  }

  get leaf(): string | null {
    return this.entries.findLast((entry) => entry.id)?.id ?? null
  }

  append(type: string, fields: Record<string, unknown>): Entry {
    const entry: Entry = {
      type,
      id: randomUUID().slice(0, 8),
      parentId: this.leaf,
      timestamp: new Date().toISOString(),
      ...fields,
    }
    this.add(entry)
    return entry
  }

  private add(entry: Entry): void {
    this.entries.push(entry)
    this.waiting.push(JSON.stringify(entry))
    if (this.written || entry.type === 'message' || entry.type === 'session_info') this.write()
  }

  private write(): void {
    if (!this.file) return
    mkdirSync(dirname(this.file), { recursive: true })
    appendFileSync(this.file, `${this.waiting.join('\n')}\n`)
    this.waiting.length = 0
    this.written = true
  }

  /** The entries from the first one to the leaf. */
  branch(): Entry[] {
    const byId = new Map(this.entries.map((entry) => [entry.id, entry]))
    const path: Entry[] = []
    let entry = byId.get(this.leaf ?? undefined)
    while (entry) {
      path.push(entry)
      byId.delete(entry.id)
      entry = byId.get(entry.parentId ?? undefined)
    }
    return path.reverse()
  }

  /** What the agent remembers: the branch, with all that was compacted told by its summary. */
  messages(): Message[] {
    const branch = this.branch()
    const compaction = branch.findLast((entry) => entry.type === 'compaction')
    const messagesFrom = (start: number) =>
      branch.slice(start).flatMap((entry) => (entry.message ? [entry.message] : []))
    if (!compaction) return messagesFrom(0)
    const firstKept = branch.findIndex((entry) => entry.id === compaction.firstKeptEntryId)
    const timestamp = Date.parse(compaction.timestamp ?? '')
    return [
      { role: 'compactionSummary', summary: String(compaction.summary), timestamp },
      ...messagesFrom(firstKept < 0 ? branch.indexOf(compaction) : firstKept),
    ]
  }

  name(): string | undefined {
    const name = this.entries.findLast((entry) => entry.type === 'session_info')?.name
    return typeof name === 'string' && name.trim() ? name.trim() : undefined
  }

  forkPoints(): { entryId: string; text: string }[] {
    return this.branch().flatMap((entry) =>
      entry.id && entry.message?.role === 'user'
        ? [{ entryId: entry.id, text: messageText(entry.message) }]
        : [],
    )
  }

  /** A new session with the branch up to an entry, that entry left out; without one, all of it. */
  fork(folder: string | null, cwd: string, beforeEntryId?: string): Session {
    const branch = this.branch()
    const end = beforeEntryId
      ? branch.findIndex((entry) => entry.id === beforeEntryId)
      : branch.length
    if (end < 0) throw new Error(`No entry ${beforeEntryId} in this session`)
    const fork = Session.create(folder, cwd, this.file)
    for (const entry of branch.slice(0, end)) fork.add(entry)
    return fork
  }
}
