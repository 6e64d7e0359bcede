import { baseName } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { t } from '../../i18n'
import { workspaceOn } from '../../model/workspaces/workspace-on'
import { useAppStore } from '../../store'

/** The name that the workspace on the home directory has in every language. */
const HOME_WORKSPACE_NAME = 'Home'

export const fetchHomePath = (): Promise<string | null> =>
  window.vellDesktop.system.getPath('home').catch(() => null)

/** Undefined when it could not be created, which the chat then tells. */
export async function provideWorkspace(path: string, name: string): Promise<Workspace | undefined> {
  const { createWorkspace } = useAppStore.getState()
  if (!workspaceOn(useAppStore.getState(), path)) await createWorkspace(name, path)
  return workspaceOn(useAppStore.getState(), path)
}

export async function chooseHome(homePath: string | null): Promise<void> {
  const path = homePath ?? (await fetchHomePath())
  if (path === null) return
  const home = await provideWorkspace(path, HOME_WORKSPACE_NAME)
  const { activateWorkspace, startVell } = useAppStore.getState()
  if (home) await activateWorkspace(home.id)
  else await startVell()
}

export const pickFolder = (): Promise<string | null> =>
  window.vellDesktop.system.openDialog({ title: t('dialogs.openFolder.title') })

export async function chooseFolder(folder: string): Promise<void> {
  const workspace = await provideWorkspace(folder, baseName(folder))
  if (workspace) await useAppStore.getState().activateWorkspace(workspace.id)
}
