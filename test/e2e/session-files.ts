import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

interface StoredMessage {
  role: 'user' | 'assistant'
  text: string
  /** Without one, minutes follow each other from the session's time. */
  time?: Date
  model?: string
  tokens?: number
}

const MINUTE_MS = 60_000

/** Leaves a session as an agent would have, last changed at `time`. */
export function storeSession(
  home: string,
  {
    name,
    cwd,
    time = new Date(),
    messages,
  }: {
    name: string
    cwd: string
    time?: Date
    messages: StoredMessage[]
  },
): string {
  const folder = join(home, '.vell', 'agent', 'sessions', `-${cwd.replace(/[\\/:]/g, '-')}--`)
  const path = join(folder, `${name}.jsonl`)
  const start = time.getTime() - messages.length * MINUTE_MS
  const records = [
    { type: 'session', id: name, cwd, timestamp: new Date(start).toISOString() },
    ...messages.map(({ role, text, time: said, model = 'practice', tokens = 0 }, index) => ({
      type: 'message',
      id: `m${index}`,
      parentId: index > 0 ? `m${index - 1}` : null,
      timestamp: (said ?? new Date(start + index * MINUTE_MS)).toISOString(),
      message: {
        role,
        content: [{ type: 'text', text }],
        timestamp: (said ?? new Date(start + index * MINUTE_MS)).getTime(),
        ...(role === 'assistant' && {
          provider: 'practice',
          model,
          usage: { input: tokens, output: 0, cacheRead: 0, cacheWrite: 0 },
        }),
      },
    })),
  ]
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  utimesSync(path, time, time)
  return path
}
