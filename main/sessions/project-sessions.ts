import { homedir, tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathGroupKey, pathsEqual } from '../../shared/paths'
import type { AgentEngineKind } from '../../shared/types/agent'
import { resolvedPath } from '../base/real-path'
import { qorSessionDirName, sanitizePath } from './project-folders'
import { projectSessionFiles } from './session-folders'
import type { SessionMetadata } from './session-metadata'
import { lastUsedFirst, lastWrittenFirst } from './session-order'
import { WORKFLOW_SESSION_PREFIX } from './session-records'
import { engineForSessionPath, getQorSessionsRoot, getSessionsRoot } from './session-roots'

const STEP_SESSION_NAME = new RegExp(`^${WORKFLOW_SESSION_PREFIX}[\\w.-]+ `)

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

/** What both agents call the session folders of projects, whose links are resolved; as keys. */
export async function sessionDirNames(projectPaths: readonly string[]): Promise<Set<string>> {
  const [home, temporary] = await Promise.all([homedir(), tmpdir()].map(resolvedPath))
  const names = projectPaths.flatMap((path) => [
    sanitizePath(path),
    qorSessionDirName(path, home!, temporary!),
  ])
  return new Set(names.map((name) => pathGroupKey(name)))
}

async function filesOfProject(engine: AgentEngineKind, projectPath: string) {
  const folders = await engineProjectSessionDirs(engine, projectPath)
  return (await Promise.all(folders.map(projectSessionFiles))).flat()
}

/** Steps of a workflow can keep sessions too, which are nobody's conversation. */
const isStepSession = ({ name }: SessionMetadata) => STEP_SESSION_NAME.test(name ?? '')

export async function findLatestProjectSession(
  engine: AgentEngineKind,
  projectPath: string,
  isTaken: (sessionPath: string) => boolean = () => false,
): Promise<string | null> {
  const files = (await filesOfProject(engine, projectPath)).filter(({ path }) => !isTaken(path))
  for await (const { file, metadata } of lastUsedFirst(files)) {
    const { header, contentState } = metadata
    // What a full disk or a lost power left is no session, and no agent would start with it.
    if (header === null || contentState === 'empty' || isStepSession(metadata)) continue
    if (!(await isOfOtherProject(file.path, header.cwd, projectPath))) return file.path
  }
  return null
}

/**
 * An agent goes on with the file of the folder that was written last. That may be another
 * project's, a workflow step's, or only the last one that a quit closed.
 */
export async function wouldContinueWrongSession(
  engine: AgentEngineKind,
  projectPath: string,
): Promise<boolean> {
  const files = await filesOfProject(engine, projectPath)
  const [lastWritten] = lastWrittenFirst(files)
  for await (const { file, metadata } of lastUsedFirst(files)) {
    if (isStepSession(metadata)) continue
    return file !== lastWritten || isOfOtherProject(file.path, metadata.header?.cwd, projectPath)
  }
  return files.length > 0
}
