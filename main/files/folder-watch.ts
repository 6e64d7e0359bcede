import type { FSWatcher } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import type { FileChangeEvent } from '../../shared/types/files'
import { endsWithApp } from '../base/lifetime'
import { identify, watchFolder, whenReplaced } from '../base/replaced-path'
import { untilAnswer } from '../base/silent-drive'
import type { IgnoreRule } from './ignore-rules'

// Watchers that follow every single file take seconds, and the main thread with them, for a
// repository of some ten thousand files. This one costs a listing and at most a watch a folder.

interface FolderWatchOptions {
  /** Levels of folders below the root that are followed. */
  depth: number
  /** An entry is reported once nothing has happened to it for this long. */
  settleMs: number
  pollMs: number
  isIgnored: IgnoreRule
  onChange: (event: FileChangeEvent) => void
  onError: (error: NodeJS.ErrnoException) => void
  /** One watch for the whole tree, where the system has such a thing. */
  recursive?: boolean
}

interface WatchedFolder {
  level: number
  watcher: FSWatcher | undefined
  identity: string
  /** Whether each known entry is a folder. */
  entries: Map<string, boolean>
}

/** More at once would each be a small pause, and together a long one. */
const ENTERED_AT_ONCE = 8
const OUT_OF_WATCHES = ['ENOSPC', 'EMFILE']

/** Reports what changes below a folder from now on; links are not followed. Answers the function that ends it. */
export function watchFolderTree(root: string, options: FolderWatchOptions): () => void {
  const { depth, isIgnored, onError, recursive = process.platform !== 'linux' } = options
  const folders = new Map<string, WatchedFolder>()
  const touched = new Map<string, number>()
  let poll: NodeJS.Timeout | undefined
  let stopped = false
  let isExhausted = false

  const report = (changeType: FileChangeEvent['changeType'], path: string) => {
    if (!stopped) options.onChange({ changeType, relativePath: relative(root, path) || '.' })
  }
  const fail = (error: unknown, folder: string) => {
    const { code } = error as NodeJS.ErrnoException
    // Folders below come and go while we look.
    if (stopped || (code === 'ENOENT' && folder !== root)) return
    onError(error as NodeJS.ErrnoException)
  }

  const touch = (path: string) => {
    const folder = folders.get(dirname(path))
    if (stopped || !folder || isIgnored(basename(path), folder.level)) return
    touched.set(path, performance.now())
    poll ??= setInterval(settleQuiet, options.pollMs)
  }

  const openWatcher = (folder: string): FSWatcher | undefined => {
    if (isExhausted || (recursive && folder !== root)) return undefined
    try {
      const watcher = watchFolder(folder, { recursive }, (name) => {
        if (name === null) report('change', root)
        else touch(join(folder, name))
      })
      watcher.on('error', (error) => {
        watcher.close()
        fail(error, folder)
      })
      return watcher
    } catch (error) {
      isExhausted = OUT_OF_WATCHES.includes((error as NodeJS.ErrnoException).code ?? '')
      fail(error, folder)
      return undefined
    }
  }

  let toEnter: Parameters<typeof enterNow>[] = []
  let entering = 0
  const enter = (...folder: Parameters<typeof enterNow>) => {
    toEnter.push(folder)
    enterMore()
  }
  const enterMore = () => {
    while (entering < ENTERED_AT_ONCE) {
      const next = toEnter.pop()
      if (!next) return
      entering++
      void enterNow(...next).finally(() => {
        entering--
        enterMore()
      })
    }
  }

  const enterNow = async (path: string, level: number, isNew: boolean): Promise<void> => {
    if (path === root) await untilAnswer(root)
    if (stopped || level > depth || folders.has(path)) return
    // The watch first: what appears during the listing is then seen by either.
    const folder: WatchedFolder = {
      level,
      watcher: openWatcher(path),
      identity: '',
      entries: new Map(),
    }
    folders.set(path, folder)
    try {
      folder.identity = identify(await lstat(path))
      const found = await readdir(path, { withFileTypes: true })
      // Gone meanwhile; one of the same name is entered anew.
      if (folders.get(path) !== folder) return
      for (const entry of found) {
        if (isIgnored(entry.name, level)) continue
        const isFolder = entry.isDirectory()
        folder.entries.set(entry.name, isFolder)
        if (isNew) report(isFolder ? 'addDir' : 'add', join(path, entry.name))
        if (isFolder) enter(join(path, entry.name), level + 1, isNew)
      }
    } catch (error) {
      fail(error, path)
    }
  }

  const leave = (path: string) => {
    const isWithin = (other: string) => other === path || other.startsWith(path + sep)
    toEnter = toEnter.filter(([queued]) => !isWithin(queued))
    for (const [key, { watcher }] of folders) {
      if (!isWithin(key)) continue
      watcher?.close()
      folders.delete(key)
    }
  }

  const settle = async (path: string) => {
    const stats = await lstat(path).catch(() => null)
    const folder = folders.get(dirname(path))
    if (stopped || !folder) return
    const name = basename(path)
    const wasFolder = folder.entries.get(name)
    const isFolder = stats?.isDirectory()
    if (stats && isFolder && wasFolder) {
      const known = folders.get(path)
      if (!known || known.identity === identify(stats)) return
    }
    if (wasFolder) leave(path)
    if (wasFolder !== undefined && wasFolder !== isFolder) {
      folder.entries.delete(name)
      report(wasFolder ? 'unlinkDir' : 'unlink', path)
    }
    if (isFolder === undefined) return
    folder.entries.set(name, isFolder)
    if (!isFolder) return report(wasFolder === false ? 'change' : 'add', path)
    report('addDir', path)
    enter(path, folder.level + 1, true)
  }

  const settleQuiet = () => {
    const quietSince = performance.now() - options.settleMs
    for (const [path, time] of touched) {
      if (time > quietSince) continue
      touched.delete(path)
      void settle(path)
    }
    if (touched.size > 0) return
    clearInterval(poll)
    poll = undefined
  }

  enter(root, 0, false)
  const stopLooking = whenReplaced(root, () => {
    leave(root)
    enter(root, 0, false)
    report('change', root)
  })

  const stop = () => {
    stopped = true
    ended()
    stopLooking()
    clearInterval(poll)
    for (const { watcher } of folders.values()) watcher?.close()
    folders.clear()
    touched.clear()
  }
  const ended = endsWithApp(`watch of ${root}`, stop)
  return stop
}
