import { type FSWatcher, type Stats, watch } from 'node:fs'
import { stat } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { askOnce } from './ask-once'
import { untilAnswer } from './silent-drive'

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

const askIdentity = askOnce((path) => stat(path).then(identify, () => 'nothing'))

/**
 * Calls back when something else, or nothing any more, stands at the path: a watch stays with what
 * it was set on, which may have been moved, deleted or unmounted. Answers the function that ends it.
 */
export function whenReplaced(path: string, onReplaced: () => void): () => void {
  let known: string | undefined
  let timer: NodeJS.Timeout | undefined
  let isOver = false
  // Not with `watchFile`: the quit must see a look that a drive leaves without an answer.
  const look = async () => {
    // One question for all that lies in a folder, should its drive never answer.
    await untilAnswer(dirname(path))
    const now = await askIdentity(path).answer
    if (isOver) return
    timer = setTimeout(look, LOOK_MS).unref()
    const isReplaced = known !== undefined && known !== now
    known = now
    if (isReplaced) onReplaced()
  }
  void look()
  return () => {
    isOver = true
    clearTimeout(timer)
  }
}
