/*
 * Collects the JSON lines that an agent process writes, and lets a caller send frames and wait for
 * those that match. New output fills `frames`, then each watcher searches them again; a command
 * waits in this way for the response with its own id.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'

export interface Frame {
  type: string
  // biome-ignore lint/suspicious/noExplicitAny: tests look into frames of every kind
  [field: string]: any
}

/** Speaks the line protocol with an agent, for its own tests. */
export function talkTo(child: ChildProcessWithoutNullStreams) {
  const frames: Frame[] = []
  let output = ''
  const watchers = new Set<() => void>()
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
    const lines = output.split('\n')
    // A chunk may end within a line, so the last piece is kept back until the rest of it arrives.
    output = lines.pop() ?? ''
    for (const line of lines) {
      if (line.startsWith('{')) frames.push(JSON.parse(line))
    }
    for (const watcher of watchers) watcher()
  })
  const until = (matches: (frame: Frame) => boolean) =>
    new Promise<Frame>((resolve) => {
      const look = () => {
        const found = frames.find(matches)
        if (!found) return
        watchers.delete(look)
        resolve(found)
      }
      watchers.add(look)
      // Looks at once, because the frame may have come before anybody waited for it.
      look()
    })
  const tell = (frame: Frame) => child.stdin.write(`${JSON.stringify(frame)}\n`)
  let count = 0
  const command = (type: string, fields: object = {}) => {
    const id = `req-${++count}`
    // The id is put last, so that no given field can replace it.
    tell({ type, ...fields, id })
    return until((frame) => frame.type === 'response' && frame.id === id)
  }
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve))
  return { child, frames, until, tell, command, ended }
}
