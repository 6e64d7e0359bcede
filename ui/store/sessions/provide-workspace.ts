import { baseName } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { workspaceOn } from '../../model/workspaces/workspace-on'
import type { GetStore } from '../store'

/** The workspace on a folder. Undefined when it could not be created, which the chat then tells. */
export async function provideWorkspace(
  get: GetStore,
  folder: string,
  name = baseName(folder),
): Promise<Workspace | undefined> {
  if (!workspaceOn(get(), folder)) await get().createWorkspace(name, folder)
  return workspaceOn(get(), folder)
}
