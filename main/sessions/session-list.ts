import { join, resolve } from 'node:path'
import { baseName, pathGroupKey, pathsEqual } from '../../shared/paths'
import type { SessionListEntry } from '../../shared/types/sessions'
import type { Workspace } from '../../shared/types/workspace'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { desanitizeSessionDir, isSessionArtifactDir, sanitizePath } from './project-folders'
import { isOfOtherProject } from './project-sessions'
import { projectFolders, projectSessionFiles, sessionIdOf } from './session-folders'
import { readSessionMetadataCached } from './session-metadata'
import { engineForSessionPath, getSessionRoots } from './session-roots'

const MAX_SESSION_LIST = 100
const FOLDER_CONCURRENCY = 4
const SESSION_NAME_READ_CONCURRENCY = 24

interface Found {
  entry: SessionListEntry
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
    return files.map(
      ({ path, modifiedAt }): Found => ({
        entry: {
          path,
          sessionId: sessionIdOf(path),
          engine,
          name: null,
          preview: null,
          contentState: 'unknown',
          lastModified: modifiedAt,
          projectPath,
          projectName,
        },
        isMatched: workspace !== undefined,
      }),
    )
  })
  return found.flat()
}

async function withLabels(
  { entry, isMatched }: Found,
  workspaces: readonly Workspace[],
): Promise<SessionListEntry> {
  const { header, name, preview, contentState } = await readSessionMetadataCached(
    entry.path,
    entry.lastModified,
  )
  const labelled = { ...entry, name, preview, contentState }
  if (!header) return labelled
  labelled.vellSessionId = header.id
  const isOwn = isMatched && !(await isOfOtherProject(entry.path, header.cwd, entry.projectPath))
  if (!header.cwd || isOwn) return labelled
  const projectPath = resolve(header.cwd)
  const workspace = workspaces.find(({ path }) => pathsEqual(path, projectPath))
  return { ...labelled, projectPath, projectName: workspace?.name ?? baseName(projectPath) }
}

/** The newest sessions of both agents, without those that nobody has written in. */
export async function listSessions(workspaces: readonly Workspace[]): Promise<SessionListEntry[]> {
  const byFolder = new Map(
    workspaces.map((workspace) => [pathGroupKey(sanitizePath(workspace.path)), workspace]),
  )
  const found = await Promise.all(getSessionRoots().map((root) => collectRoot(root, byFolder)))
  const newest = found
    .flat()
    .sort((a, b) => b.entry.lastModified - a.entry.lastModified)
    .slice(0, MAX_SESSION_LIST)
  const entries = await mapWithConcurrency(newest, SESSION_NAME_READ_CONCURRENCY, (one) =>
    withLabels(one, workspaces),
  )
  return entries.filter(({ contentState }) => contentState !== 'empty')
}
