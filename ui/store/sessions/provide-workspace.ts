import { baseName, pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { workspaceOn } from '../../model/workspaces/workspace-on'
import type { AppStore, GetStore } from '../store'

/** False as soon as the user has chosen another one, though main may still be on the way there. */
export const isWorkspaceShown = (
  { activeWorkspace, awaitedWorkspaceId }: AppStore,
  folder: string,
): boolean =>
  awaitedWorkspaceId === null &&
  activeWorkspace !== null &&
  !activeWorkspace.sessions &&
  pathsEqual(activeWorkspace.path, folder)

/** Where a session is or was open. Its folder doesn't tell: a task can work in that of a project. */
export function workspaceWithSession(
  { sessionRuntimes, workspaces }: AppStore,
  sessionPath: string,
): Workspace | undefined {
  const runtime = Object.values(sessionRuntimes).find((tab) => tab.sessionPath === sessionPath)
  return workspaces.find(({ id, sessions }) =>
    runtime ? id === runtime.workspaceId : sessions?.includes(sessionPath),
  )
}

/** The workspace on a folder or on a link to it. Undefined when it could not be created, which the chat then tells. */
export async function provideWorkspace(
  get: GetStore,
  folder: string,
  name = baseName(folder),
): Promise<Workspace | undefined> {
  return workspaceOn(get(), folder) ?? (await get().createWorkspace(name, folder))
}
