import { closeSync, mkdirSync, openSync, truncateSync, utimesSync, writeSync } from 'node:fs'
import { join } from 'node:path'

const KIB = 1024
const MIB = 1024 * KIB
const FOLDERS = 200
const FILES = 5000
const LARGE_EVERY = 50
/** By their place among the newest. */
export const GIANTS = [7, 8]
const DAY_MS = 86_400_000

const line = (record: object) => `${JSON.stringify(record)}\n`

function exchange(time: Date, index: number): string {
  const timestamp = time.toISOString()
  const words = `Step ${index}: ${'read the file, change it and run the tests. '.repeat(20)}`
  const usage = { input: 900, output: 200, cacheRead: 4000, cacheWrite: 10 }
  const answer = {
    role: 'assistant',
    model: 'model-a',
    usage,
    content: [{ type: 'text', text: words }],
  }
  return (
    line({
      type: 'message',
      id: `u${index}`,
      timestamp,
      message: { role: 'user', content: words },
    }) + line({ type: 'message', id: `a${index}`, timestamp, message: answer })
  )
}

/** Evenly spread over orders of magnitude, and the same in every run. */
const between = (low: number, high: number, index: number) =>
  low * (high / low) ** ((index * 0.618034) % 1)

/** Two giants, a hundred large ones, some with nothing but a header, and thousands of usual size. */
function sizeOf(index: number): number {
  if (GIANTS.includes(index)) return 132 * MIB
  if (index % LARGE_EVERY === 0) return between(MIB, 20 * MIB, index)
  return index % 40 === 1 ? 0 : between(5 * KIB, 200 * KIB, index)
}

/**
 * Fills both agents' homes with the sessions of a year of work. Answers the files, newest first.
 * The large ones begin with a title, the giants have no name at all. Many a last line is torn, and
 * one giant ends in the zeros of a lost disk cache.
 */
export function createSessionStore(vellHome: string, qorHome: string, now = Date.now()): string[] {
  return Array.from({ length: FILES }, (_, index) => {
    const home = index % 4 === 3 ? qorHome : vellHome
    const folder = join(home, 'sessions', `--work-project-${index % FOLDERS}--`)
    const path = join(folder, `2026-01-01T00-00-00_${String(index).padStart(6, '0')}.jsonl`)
    const modified = new Date(now - (index * 365 * DAY_MS) / FILES)
    mkdirSync(folder, { recursive: true })
    const file = openSync(path, 'w')
    const size = sizeOf(index)
    if (size >= MIB && size <= 20 * MIB)
      writeSync(file, line({ type: 'title', title: `Work ${index}` }))
    writeSync(
      file,
      line({ type: 'session', id: `id-${index}`, cwd: `/work/project-${index % FOLDERS}` }),
    )
    const isSparse = index === GIANTS[1]
    const block = Array.from({ length: 32 }, (_, step) => exchange(modified, step)).join('')
    const content = isSparse ? block : block.repeat(Math.ceil(size / block.length))
    writeSync(file, content.slice(0, isSparse ? undefined : size))
    closeSync(file)
    if (isSparse) truncateSync(path, size)
    utimesSync(path, modified, modified)
    return path
  })
}
