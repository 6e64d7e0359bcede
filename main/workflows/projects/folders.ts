/*
 * Builds the paths where workflow settings, runs and sessions are kept, and lists the files in
 * them. A project's runs can lie in two places: under its key in the home folder, and inside the
 * project itself. The path builders don't check that anything exists.
 */
import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { homeDir } from '../../agent/agent-home'
import { sanitizePath } from '../../sessions/project-folders'
import { sessionFilePaths } from '../../sessions/session-folders'
import { getSessionsRoot } from '../../sessions/session-roots'

const workflowHome = () => join(homeDir(), '.vell', 'workflows')

export const workflowSettingsPath = (): string => join(workflowHome(), 'settings.json')

export const workflowProjectsDir = (): string => join(workflowHome(), 'projects')

export const globalRunDir = (key: string): string => join(workflowProjectsDir(), key, 'runs')

export const localRunDir = (project: string): string =>
  resolve(project, '.vell', 'workflows', 'runs')

export const workflowSessionsDir = (cwd: string): string =>
  join(getSessionsRoot(), sanitizePath(resolve(cwd)))

/** Without backups and temporary files. */
export async function runFilePaths(folder: string): Promise<string[]> {
  // A folder that is missing or can't be read counts as empty, since many projects have no local
  // runs.
  const names = await readdir(folder).catch(() => [])
  return names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name))
}

/** The names begin with the time of creation. */
export const sessionFilesNewestFirst = async (folder: string): Promise<string[]> =>
  (await sessionFilePaths(folder)).sort().reverse()
