import type { FSWatcher } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { endsWithApp } from '../base/lifetime'
import { watchFolder, whenReplaced } from '../base/replaced-path'
import { untilAnswer } from '../base/silent-drive'
import { gitValue } from './run-git'

const GIT_HEAD_CHANGE_DEBOUNCE_MS = 300
const HEAD_FILE_NAME = 'HEAD'
const PACKED_REFS_FILE_NAME = 'packed-refs'
const LOCAL_BRANCHES_DIR = join('refs', 'heads')

function tryToWatch(path: string, onEvent: (name: string | null) => void): FSWatcher[] {
  try {
    const watcher = watchFolder(path, { persistent: false }, onEvent)
    watcher.on('error', () => watcher.close())
    return [watcher]
  } catch {
    return []
  }
}

interface Folder {
  path: string
  /** Tells a folder from a later one of the same name. */
  identity: string
}

async function listFolders(path: string): Promise<Folder[]> {
  try {
    const { ino, birthtimeNs } = await stat(path, { bigint: true })
    const entries = await readdir(path, { withFileTypes: true })
    const folders = entries.filter((entry) => entry.isDirectory())
    const below = await Promise.all(folders.map((entry) => listFolders(join(path, entry.name))))
    return [{ path, identity: `${ino} ${birthtimeNs}` }, ...below.flat()]
  } catch {
    return []
  }
}

/**
 * Reports once, after things have settled, that another commit or branch is checked out or
 * that local branches changed. Answers the function that ends the watch.
 */
export function watchGitHead(cwd: string, onChange: () => void): () => void {
  let stopped = false
  let timer: NodeJS.Timeout | undefined
  let gitDirs: FSWatcher[] = []
  const branches = new Map<string, FSWatcher[]>()

  const changed = () => {
    if (stopped) return
    clearTimeout(timer)
    timer = setTimeout(() => void settled(), GIT_HEAD_CHANGE_DEBOUNCE_MS)
    timer.unref()
  }

  // Branch names with slashes make folders that come and go: look again after each burst,
  // and before the report, so that nothing falls between the two.
  let branchesDir = ''
  const watchBranches = async () => {
    const folders = await listFolders(branchesDir)
    if (stopped) return
    const keys = new Set<string>()
    for (const { path, identity } of folders) {
      const key = `${identity} ${path}`
      keys.add(key)
      if (!branches.has(key)) branches.set(key, tryToWatch(path, changed))
    }
    for (const [key, watchers] of branches) {
      if (keys.has(key)) continue
      for (const watcher of watchers) watcher.close()
      branches.delete(key)
    }
  }
  let isReplaced = false
  const settled = async () => {
    await (isReplaced ? start() : watchBranches())
    if (!stopped) onChange()
  }

  const start = async () => {
    isReplaced = false
    await untilAnswer(cwd)
    // Outside a repository, or without git, there is nothing to watch.
    const answer = await gitValue(
      ['rev-parse', '--absolute-git-dir', '--git-common-dir'],
      cwd,
    ).catch(() => '')
    if (stopped) return
    for (const watcher of gitDirs) watcher.close()
    gitDirs = []
    if (!answer) return
    const [gitDir = '', commonDir = ''] = answer.split(/\r?\n/)
    const common = resolve(cwd, commonDir)
    const watchNames = (dir: string, names: string[]) =>
      tryToWatch(dir, (name) => {
        if (name === null || names.includes(name)) changed()
      })
    gitDirs =
      resolve(gitDir) === common
        ? watchNames(common, [HEAD_FILE_NAME, PACKED_REFS_FILE_NAME])
        : [...watchNames(gitDir, [HEAD_FILE_NAME]), ...watchNames(common, [PACKED_REFS_FILE_NAME])]
    branchesDir = join(common, LOCAL_BRANCHES_DIR)
    await watchBranches()
  }
  void start()
  const replaced = () => {
    isReplaced = true
    changed()
  }
  const looks = [cwd, join(cwd, '.git')].map((path) => whenReplaced(path, replaced))

  const stop = () => {
    stopped = true
    ended()
    for (const stopLooking of looks) stopLooking()
    clearTimeout(timer)
    for (const watcher of [...gitDirs, ...[...branches.values()].flat()]) watcher.close()
  }
  const ended = endsWithApp(`watch of the branches of ${cwd}`, stop)
  return stop
}
