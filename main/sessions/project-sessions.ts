import { homedir, tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathsEqual } from '../../shared/paths'
import type { AgentEngineKind } from '../../shared/types/agent'
import { resolvedPath } from '../base/real-path'
import { qorSessionDirName, sanitizePath } from './project-folders'
import { projectSessionFiles } from './session-folders'
import { readSessionMetadataCached } from './session-metadata'
import { engineForSessionPath, getQorSessionsRoot, getSessionsRoot } from './session-roots'

/** Where an agent keeps the sessions of a project, which it may have entered through a link. */
async function engineProjectSessionDirs(
  engine: AgentEngineKind,
  projectPath: string,
): Promise<string[]> {
  const [project, home, temporary] = await Promise.all(
    [projectPath, homedir(), tmpdir()].map(resolvedPath),
  )
  const isVell = engine === 'vell'
  const ownName = isVell ? sanitizePath(project!) : qorSessionDirName(project!, home!, temporary!)
  const root = isVell ? getSessionsRoot() : getQorSessionsRoot()
  return [...new Set([ownName, sanitizePath(projectPath)])].map((name) => join(root, name))
}

/**
 * "/my-app" and "/my/app" share a folder. A session in it is another project's only if the path it
 * names gives this same folder: else the project was moved or linked, and keeps its sessions.
 */
export async function isOfOtherProject(
  sessionPath: string,
  cwd: string | null | undefined,
  projectPath: string,
): Promise<boolean> {
  if (!cwd || pathsEqual(resolve(cwd), resolve(projectPath))) return false
  const engine = engineForSessionPath(sessionPath) ?? 'vell'
  const folders = await engineProjectSessionDirs(engine, resolve(cwd))
  if (!folders.some((folder) => pathsEqual(folder, dirname(sessionPath)))) return false
  const [own, other] = await Promise.all([projectPath, cwd].map(resolvedPath))
  return own !== other
}

async function* newestFirst(engine: AgentEngineKind, projectPath: string) {
  const folders = await engineProjectSessionDirs(engine, projectPath)
  const files = (await Promise.all(folders.map(projectSessionFiles))).flat()
  for (const { path, modifiedAt } of files.sort((a, b) => b.modifiedAt - a.modifiedAt)) {
    const { header, contentState } = await readSessionMetadataCached(path, modifiedAt)
    const isForeign = await isOfOtherProject(path, header?.cwd, projectPath)
    // What a full disk or a lost power left is no session, and no agent would start with it.
    const isSession = header !== null && contentState !== 'empty'
    yield { path, isForeign, isSession }
  }
}

export async function findLatestProjectSession(
  engine: AgentEngineKind,
  projectPath: string,
): Promise<string | null> {
  for await (const { path, isForeign, isSession } of newestFirst(engine, projectPath)) {
    if (!isForeign && isSession) return path
  }
  return null
}

/** Whether an agent that goes on with the folder's last session would take another project's. */
export async function isLastSessionForeign(
  engine: AgentEngineKind,
  projectPath: string,
): Promise<boolean> {
  for await (const { isForeign } of newestFirst(engine, projectPath)) return isForeign
  return false
}
