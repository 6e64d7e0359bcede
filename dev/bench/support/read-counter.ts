/*
 * Replaces Node's functions for opening and reading files with ones that add the bytes read to a
 * map by path. File handles and the callback functions beneath streams feed the same map, which
 * take hands over and replaces with an empty one. The change holds for the whole process and is
 * not undone.
 */
import fs from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'

type Callback = (error: Error | null, value: number) => void

/** Counts from now on what this process reads of each file that it opens, by path. */
export function countReads(): { take(): Map<string, number> } {
  let bytes = new Map<string, number>()
  const add = (path: string, count: number) => bytes.set(path, (bytes.get(path) ?? 0) + count)

  const openHandle = promises.open
  promises.open = async (path, ...rest) => {
    const handle = await openHandle(path, ...rest)
    const read = handle.read.bind(handle) as (...args: unknown[]) => Promise<{ bytesRead: number }>
    const counted = async (...args: unknown[]) => {
      const result = await read(...args)
      add(String(path), result.bytesRead)
      return result
    }
    return Object.assign(handle, { read: counted })
  }

  // Streams open and read through these.
  const paths = new Map<number, string>()
  const { open, read } = fs as unknown as Record<'open' | 'read', (...args: unknown[]) => void>
  const withCallback =
    (original: (...args: unknown[]) => void, note: (args: unknown[], value: number) => void) =>
    (...args: unknown[]) => {
      const callback = args.pop() as Callback
      original(...args, (error: Error | null, value: number, ...more: unknown[]) => {
        // Noted before the caller's callback runs, so the path is known by the time that callback
        // reads from the descriptor.
        if (!error) note(args, value)
        ;(callback as (...values: unknown[]) => void)(error, value, ...more)
      })
    }
  Object.assign(fs, {
    open: withCallback(open, ([path], fd) => paths.set(fd, String(path))),
    read: withCallback(read, ([fd], count) => add(paths.get(fd as number) ?? '', count)),
  })
  // Without this, modules that import open or read by name would keep the uncounted functions.
  syncBuiltinESMExports()

  return {
    take() {
      const taken = bytes
      bytes = new Map()
      return taken
    },
  }
}
