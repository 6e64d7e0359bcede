import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { provideWorkspace } from '../../../store/sessions/provide-workspace'

/** The name that the workspace on the home directory has in every language. */
const HOME_WORKSPACE_NAME = 'Home'

export const fetchHomePath = (): Promise<string | null> =>
  window.vellDesktop.system.getPath('home').catch(() => null)

export async function chooseHome(homePath: string | null): Promise<void> {
  const path = homePath ?? (await fetchHomePath())
  if (path === null) return
  const home = await provideWorkspace(useAppStore.getState, path, HOME_WORKSPACE_NAME)
  const { activateWorkspace, startVell } = useAppStore.getState()
  if (home) await activateWorkspace(home.id)
  else await startVell()
}

export const pickFolder = (): Promise<string | null> =>
  window.vellDesktop.system.openDialog({ title: t('dialogs.openFolder.title') })

export async function chooseFolder(folder: string): Promise<void> {
  const workspace = await provideWorkspace(useAppStore.getState, folder)
  if (workspace) await useAppStore.getState().activateWorkspace(workspace.id)
}
