import { type Stats, unwatchFile, watchFile } from 'node:fs'

const LOOK_MS = 2000

/** Tells what stands at a path from a later one of the same name. */
export const identify = ({ ino, birthtimeMs }: Pick<Stats, 'ino' | 'birthtimeMs'>) =>
  `${ino} ${birthtimeMs}`

/**
 * Calls back when something else, or nothing any more, stands at the path: a watch stays with what
 * it was set on, which may have been moved, deleted or unmounted. Answers the function that ends it.
 */
export function whenReplaced(path: string, onReplaced: () => void): () => void {
  let known: string | undefined
  const look = (now: Stats, before: Stats) => {
    // Of something that comes back, Node tells what it was before it went.
    const last = known ?? identify(before)
    known = identify(now)
    if (known !== last) onReplaced()
  }
  watchFile(path, { interval: LOOK_MS, persistent: false }, look)
  return () => unwatchFile(path, look)
}
