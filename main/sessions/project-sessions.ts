import { realpath } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AgentEngineKind } from '../../shared/types/agent'
import { qorSessionDirName, sanitizePath } from './project-folders'
import { inspectSessionContent } from './session-file'
import { projectSessionFiles } from './session-folders'
import { getQorSessionsRoot, getSessionsRoot } from './session-roots'

const resolvedPath = (path: string): Promise<string> => realpath(path).catch(() => resolve(path))

/** Where an agent keeps the sessions of a project. */
export async function engineProjectSessionDirs(
  engine: AgentEngineKind,
  projectPath: string,
): Promise<string[]> {
  const plainName = sanitizePath(projectPath)
  if (engine === 'vell') return [join(getSessionsRoot(), plainName)]
  const [project, home, temporary] = await Promise.all(
    [projectPath, homedir(), tmpdir()].map(resolvedPath),
  )
  const names = new Set([qorSessionDirName(project!, home!, temporary!), plainName])
  return [...names].map((name) => join(getQorSessionsRoot(), name))
}

export async function findLatestProjectSession(
  projectDirs: readonly string[],
): Promise<string | null> {
  const files = (await Promise.all(projectDirs.map(projectSessionFiles))).flat()
  for (const { path } of files.sort((a, b) => b.modifiedAt - a.modifiedAt)) {
    if ((await inspectSessionContent(path)) !== 'empty') return path
  }
  return null
}
