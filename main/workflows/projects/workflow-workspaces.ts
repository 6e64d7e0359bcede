import { join, resolve } from 'node:path'
import { baseName, pathGroupKey, pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { resolvedPath } from '../../base/real-path'
import { canEnter } from '../../base/silent-drive'
import { sanitizePath } from '../../sessions/project-folders'
import { discoverWorkflowProjects, type WorkflowProjectDiscovery } from './discovery'
import { globalRunDir, localRunDir, workflowProjectsDir } from './folders'
import { slugFromProjectKey, workflowProjectKey } from './project-key'

type Registered = Pick<Workspace, 'id' | 'name' | 'path'>

/** A project whose runs are read: an open workspace, or one that is known by its runs alone. */
export interface WorkflowWorkspace extends Registered {
  /** What the agents may call the folder: its path and, where that is a link, the real one. */
  cwds: string[]
  /** The project keys under which its runs are filed. */
  keys: string[]
}

/** Of two runs with one id, that in the earlier folder counts. */
export async function workflowRunDirs({ keys, path }: WorkflowWorkspace): Promise<string[]> {
  const folders = keys.map(globalRunDir)
  return (await canEnter(path)) ? [...folders, localRunDir(path)] : folders
}

export async function withRealPath({ id, name, path }: Registered): Promise<WorkflowWorkspace> {
  const cwds = [...new Set([resolve(path), await resolvedPath(path)])]
  return { id, name, path, cwds, keys: cwds.map(workflowProjectKey) }
}

function workflowWorkspaceForPath(folder: string, givenKey?: string): WorkflowWorkspace {
  const path = resolve(folder)
  const key = givenKey ?? workflowProjectKey(path)
  const name = givenKey ? slugFromProjectKey(givenKey) : baseName(path)
  return { id: `workflow-${key}`, name, path, cwds: [path], keys: [key] }
}

/** The agent may spell a folder differently, as in another letter case, and file its runs so. */
function asRecorded(
  workspace: WorkflowWorkspace,
  { projects, sessionDirCwds }: WorkflowProjectDiscovery,
): WorkflowWorkspace {
  if (workspace.keys.some((key) => projects.has(key))) return workspace
  const sessionDir = sanitizePath(workspace.path)
  const cwd = sessionDirCwds.get(pathGroupKey(sessionDir))
  if (!cwd || pathsEqual(cwd, workspace.path)) return workspace
  const key = workflowProjectKey(cwd)
  // "/my-app" and "/my/app" share a session folder, and are two projects.
  if (!projects.has(key) || sanitizePath(cwd) === sessionDir) return workspace
  const keys = [key, ...workspace.keys]
  return { id: workspace.id, name: baseName(cwd), path: cwd, cwds: [cwd, ...workspace.cwds], keys }
}

/** The registered workspaces, then the other projects that have runs, then the launch folder. */
export async function resolveWorkflowWorkspaces(
  registered: Registered[],
): Promise<WorkflowWorkspace[]> {
  const open = await Promise.all(registered.map(withRealPath))
  const launchFolder = process.cwd()
  const knownPaths = [...open.flatMap(({ cwds }) => cwds), launchFolder]
  const discovery = await discoverWorkflowProjects(knownPaths)

  const workspaces = open.map((workspace) => asRecorded(workspace, discovery))
  const addUncovered = (found: WorkflowWorkspace) => {
    if (!workspaces.some(({ keys }) => keys.includes(found.keys[0]!))) workspaces.push(found)
  }
  for (const [key, folder] of discovery.projects) {
    if (folder) addUncovered(workflowWorkspaceForPath(folder))
    else addUncovered(workflowWorkspaceForPath(join(workflowProjectsDir(), key), key))
  }
  addUncovered(workflowWorkspaceForPath(launchFolder))
  return workspaces
}
