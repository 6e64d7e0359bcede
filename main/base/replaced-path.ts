import { type FSWatcher, type Stats, unwatchFile, watch, watchFile } from 'node:fs'
import { isAbsolute } from 'node:path'

const LOOK_MS = 2000

/** Node's own, save that it ends with the folder. */
export function watchFolder(
  path: string,
  options: { persistent?: boolean; recursive?: boolean },
  onEvent: (name: string | null) => void,
): FSWatcher {
  const watcher = watch(path, options, (_, name) => {
    // Of a folder that is gone, Windows reports the whole path, and again without end.
    if (name !== null && isAbsolute(name)) watcher.close()
    onEvent(name)
  })
  return watcher
}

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
