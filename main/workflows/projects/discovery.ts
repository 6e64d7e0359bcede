/*
 * Maps project keys found on disk to the folders they stand for, and session folders to the place
 * where their newest session was held. One cached promise, shared by the whole module, guards the
 * scan. The scan first tries the known paths and the session headers against the keys. A key that
 * is still null is then traced from its newest runs, through the session file that a run names, to
 * the folder in that file's header. A run file or header that can't be read leaves a gap, not an
 * error.
 */
import { open, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { pathGroupKey } from '../../../shared/paths'
import { parseRecord } from '../../../shared/values'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { readOutsideFile } from '../../base/outside-file'
import { readBytes } from '../../sessions/session-file'
import { projectFolders, sessionIdOf } from '../../sessions/session-folders'
import { getSessionsRoot } from '../../sessions/session-roots'
import { stringValue } from '../fields'
import { globalRunDir, runFilePaths, sessionFilesNewestFirst, workflowProjectsDir } from './folders'
import { WORKFLOW_PROJECT_KEY_RE, workflowProjectKey } from './project-key'

const MAX_DISCOVERED_PROJECTS = 100
const MAX_SESSION_DIRS_SCANNED = 200
const MAX_SESSION_FILES_INDEXED = 500
const MAX_SESSION_HEADER_BYTES = 4 * 1024
const MAX_RUNS_READ_PER_PROJECT = 3
const MAX_RUN_FILE_BYTES = 2 * 1024 * 1024
const MISSING_DIR_STAMP = 'none'
const READ_CONCURRENCY = 16

export interface WorkflowProjectDiscovery {
  /** By project key, the folder that the project belongs to; null where nothing tells it. */
  projects: Map<string, string | null>
  /** By the name of a session folder, where its newest session was held. */
  sessionDirCwds: Map<string, string>
}

let projectDiscoveryCache: { cacheKey: string; value: Promise<WorkflowProjectDiscovery> } | null =
  null

/** Asked at every poll, so it looks anew only when a project or a session folder came or went. */
export async function discoverWorkflowProjects(
  knownPaths: string[],
): Promise<WorkflowProjectDiscovery> {
  const stamps = await Promise.all([workflowProjectsDir(), getSessionsRoot()].map(dirStamp))
  // Without a projects folder no session folder is scanned. The cache is dropped too, so the
  // folder's return starts a new scan.
  if (stamps[0] === MISSING_DIR_STAMP) {
    projectDiscoveryCache = null
    return { projects: new Map(), sessionDirCwds: new Map() }
  }
  // Sorted, so the same paths in another order don't cause a scan.
  const cacheKey = [...stamps, knownPaths.map(workflowProjectKey).sort().join(',')].join(':')
  if (projectDiscoveryCache?.cacheKey !== cacheKey) {
    // The promise is stored before it settles, so polls that overlap share one scan.
    projectDiscoveryCache = { cacheKey, value: discover(knownPaths) }
  }
  return projectDiscoveryCache.value
}

const dirStamp = (folder: string): Promise<string> =>
  stat(folder).then(
    ({ mtimeMs, size }) => `${mtimeMs}:${size}`,
    () => MISSING_DIR_STAMP,
  )

/** A key can't be turned back into its path, so every path that is known anywhere is tried. */
async function discover(knownPaths: string[]): Promise<WorkflowProjectDiscovery> {
  // Filtered before the cut, so folders that are no project don't use up the limit.
  const keys = (await projectFolders(workflowProjectsDir()))
    .filter((name) => WORKFLOW_PROJECT_KEY_RE.test(name))
    .slice(0, MAX_DISCOVERED_PROJECTS)
  const projects = new Map<string, string | null>(keys.map((key) => [key, null]))
  const { sessionDirCwds, sessionFiles } = await scanSessionFolders()

  for (const path of [...knownPaths, ...sessionDirCwds.values()]) {
    const key = workflowProjectKey(path)
    // Null means a project without a folder yet, undefined no project at all. So the first path
    // that fits wins, and the known paths come before those of the sessions.
    if (projects.get(key) === null) projects.set(key, resolve(path))
  }
  for (const [key, folder] of projects) {
    if (!folder) projects.set(key, await folderFromRuns(key, sessionFiles))
  }
  return { projects, sessionDirCwds }
}

async function scanSessionFolders() {
  const root = getSessionsRoot()
  const names = (await projectFolders(root)).slice(0, MAX_SESSION_DIRS_SCANNED)
  const folders = await mapWithConcurrency(names, READ_CONCURRENCY, async (name) => {
    const files = await sessionFilesNewestFirst(join(root, name))
    return { name, files, cwd: await readSessionHeaderCwd(files[0]) }
  })
  const sessionDirCwds = new Map<string, string>()
  /** By the agent's id of the session. */
  const sessionFiles = new Map<string, string>()
  for (const { name, files, cwd } of folders) {
    if (cwd) sessionDirCwds.set(pathGroupKey(name), cwd)
    for (const file of files) {
      // Leaves only the inner loop: the folders after the limit still get their cwd recorded
      // above.
      if (sessionFiles.size >= MAX_SESSION_FILES_INDEXED) break
      // The id is what follows the last underscore: "2025_older" gives "older".
      const id = /._([^_]+)$/s.exec(sessionIdOf(file))?.[1]
      if (id) sessionFiles.set(id, file)
    }
  }
  return { sessionDirCwds, sessionFiles }
}

async function readSessionHeaderCwd(path: string | undefined): Promise<string | undefined> {
  if (!path) return undefined
  try {
    const file = await open(path)
    // The header is the first line. One that is longer than the limit arrives cut, doesn't parse,
    // and counts as having no cwd.
    const head = await readBytes(file, 0, MAX_SESSION_HEADER_BYTES).finally(() => file.close())
    return stringValue(parseRecord(head.toString().split('\n', 1)[0]!)?.cwd)
  } catch {
    return undefined
  }
}

/** A run names its session, and the session its folder. */
async function folderFromRuns(
  key: string,
  sessionFiles: Map<string, string>,
): Promise<string | null> {
  const paths = await runFilePaths(globalRunDir(key))
  const runs = await mapWithConcurrency(paths, READ_CONCURRENCY, async (path) => {
    const stats = await stat(path).catch(() => null)
    return { path, modifiedAt: stats?.mtimeMs ?? 0 }
  })
  runs.sort((a, b) => b.modifiedAt - a.modifiedAt)
  for (const { path } of runs.slice(0, MAX_RUNS_READ_PER_PROJECT)) {
    const sessionId = await sessionIdFromRunFile(path)
    const cwd = sessionId && (await readSessionHeaderCwd(sessionFiles.get(sessionId)))
    // The folder must yield this very key, or a run that names a session of another project would
    // give it the wrong folder.
    if (cwd && workflowProjectKey(cwd) === key) return resolve(cwd)
  }
  return null
}

async function sessionIdFromRunFile(path: string): Promise<string | undefined> {
  const text = await readOutsideFile(path, MAX_RUN_FILE_BYTES).catch(() => '')
  // Searched as text, not parsed, so the first match counts wherever it stands. A wrong id does no
  // harm, as the caller checks the key.
  return /"sessionId"\s*:\s*"([^"]+)"/.exec(text)?.[1]
}
