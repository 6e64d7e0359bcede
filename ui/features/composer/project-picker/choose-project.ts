import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { composerWorkspaceId } from '../../../store/prompts/composer'
import { provideWorkspace } from '../../../store/sessions/provide-workspace'
import { moveDraft } from '../text/use-draft'

/** The name that the workspace on the home directory has in every language. */
const HOME_WORKSPACE_NAME = 'Home'

export const fetchHomePath = (): Promise<string | null> =>
  window.vellDesktop.system.getPath('home').catch(() => null)

/** The prompt in the message box goes along, unless the user has gone back to where it was written. */
export async function chooseWorkspace(id: string, from = writtenIn()): Promise<void> {
  if ((await useAppStore.getState().activateWorkspace(id)) && from !== writtenIn()) {
    moveDraft(from, id)
  }
}

const writtenIn = () => composerWorkspaceId(useAppStore.getState())

export async function chooseHome(homePath: string | null): Promise<void> {
  const from = writtenIn()
  const path = homePath ?? (await fetchHomePath())
  if (path === null) return
  const home = await provideWorkspace(useAppStore.getState, path, HOME_WORKSPACE_NAME)
  if (home) await chooseWorkspace(home.id, from)
  else await useAppStore.getState().startVell()
}

export const pickFolder = (): Promise<string | null> =>
  window.vellDesktop.system.openDialog({ title: t('dialogs.openFolder.title') })

export async function chooseFolder(folder: string): Promise<void> {
  const from = writtenIn()
  const workspace = await provideWorkspace(useAppStore.getState, folder)
  if (workspace) await chooseWorkspace(workspace.id, from)
}
