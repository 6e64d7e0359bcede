import { basename, dirname, join, resolve } from 'node:path'
import { baseName, pathGroupKey, pathsEqual } from '../../shared/paths'
import type { SessionListEntry } from '../../shared/types/sessions'
import type { Workspace } from '../../shared/types/workspace'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { resolvedPath } from '../base/real-path'
import { desanitizeSessionDir, isSessionArtifactDir, sanitizePath } from './project-folders'
import { isOfOtherProject, sessionDirNames } from './project-sessions'
import {
  projectFolders,
  projectSessionFiles,
  type SessionFile,
  sessionIdOf,
} from './session-folders'
import { type DatedSession, lastUsedFirst } from './session-order'
import { engineForSessionPath, getSessionRoots } from './session-roots'

const MAX_SESSION_LIST = 100
const FOLDER_CONCURRENCY = 4
const LABEL_CONCURRENCY = 24

/** Where a conversation that was held in a folder goes on. */
type StandingFolder = (folder: string) => Promise<string>

interface Found
  extends SessionFile,
    Pick<SessionListEntry, 'engine' | 'projectPath' | 'projectName'> {
  /** The folder is a workspace's, whatever the file's header says. */
  isMatched: boolean
}

async function collectRoot(root: string, workspaces: Map<string, Workspace>): Promise<Found[]> {
  const engine = engineForSessionPath(root) ?? 'vell'
  const names = (await projectFolders(root)).filter((name) => !isSessionArtifactDir(name))
  const found = await mapWithConcurrency(names, FOLDER_CONCURRENCY, async (name) => {
    const workspace =
      workspaces.get(pathGroupKey(name)) ?? workspaces.get(pathGroupKey(sanitizePath(name)))
    const projectPath = workspace?.path ?? desanitizeSessionDir(name)
    const projectName = workspace?.name ?? baseName(projectPath)
    const files = await projectSessionFiles(join(root, name))
    const isMatched = workspace !== undefined
    return files.map((file): Found => ({ ...file, engine, projectPath, projectName, isMatched }))
  })
  return found.flat()
}

/** By the folder that each leads to, which is the one that its agents name. */
async function byLinkedFolder(workspaces: readonly Workspace[]): Promise<Map<string, Workspace>> {
  const folders = workspaces.map(
    async (workspace) => [pathGroupKey(await resolvedPath(workspace.path)), workspace] as const,
  )
  return new Map(await Promise.all(folders))
}

async function withLabels(
  { file, metadata, usedAt }: DatedSession<Found>,
  workspaces: readonly Workspace[],
  linked: Map<string, Workspace>,
  standingFolder: StandingFolder,
): Promise<SessionListEntry> {
  const { header, name, preview, contentState } = metadata
  const { isMatched, modifiedAt: _, ...entry } = file
  const labelled: SessionListEntry = {
    ...entry,
    ...{ name, preview, contentState },
    sessionId: sessionIdOf(entry.path),
    lastModified: usedAt,
  }
  if (!header) return labelled
  labelled.vellSessionId = header.id
  const isOwn = isMatched && !(await isOfOtherProject(entry.path, header.cwd, entry.projectPath))
  if (!header.cwd || isOwn) return labelled
  const folder = await standingFolder(resolve(header.cwd))
  const workspace =
    workspaces.find(({ path }) => pathsEqual(path, folder)) ?? linked.get(pathGroupKey(folder))
  const projectPath = workspace?.path ?? folder
  return { ...labelled, projectPath, projectName: workspace?.name ?? baseName(projectPath) }
}

/**
 * The newest sessions of both agents, without those that nobody has written in. The newest of the
 * shown project's folders are among them, however old they are.
 */
export async function listSessions(
  workspaces: readonly Workspace[],
  standingFolder: StandingFolder = async (folder) => folder,
  shownFolders: readonly string[] = [],
): Promise<SessionListEntry[]> {
  const byFolder = new Map(
    workspaces.map((workspace) => [pathGroupKey(sanitizePath(workspace.path)), workspace]),
  )
  const roots = getSessionRoots().map((root) => collectRoot(root, byFolder))
  const found = (await Promise.all(roots)).flat()
  // Hardly a link has sessions by its own name, and the drive of a folder may be asleep or gone.
  const named = new Set(found.map(({ projectPath }) => projectPath))
  // But a project that was moved may have left a link: then its older sessions go by the link's name,
  // its newer ones by the folder's.
  for (const folder of shownFolders) named.delete(folder)
  const linked = await byLinkedFolder(workspaces.filter(({ path }) => !named.has(path)))
  const ownNames = await sessionDirNames(shownFolders)
  const own = found.filter(({ path }) => ownNames.has(pathGroupKey(basename(dirname(path)))))
  const newest = new Map<Found, DatedSession<Found>>()
  for (const files of [found, own]) {
    let room = MAX_SESSION_LIST
    for await (const session of lastUsedFirst(files, MAX_SESSION_LIST)) {
      newest.set(session.file, session)
      if (--room === 0) break
    }
  }
  const entries = await mapWithConcurrency([...newest.values()], LABEL_CONCURRENCY, (one) =>
    withLabels(one, workspaces, linked, standingFolder),
  )
  return entries.filter(({ contentState }) => contentState !== 'empty')
}
