import { t } from '../i18n'
import { useAppStore } from '../store'
import { composerWorkspaceId } from '../store/prompts/composer'
import { adjacentTabIndex, sessionTabs } from '../store/sessions/tabs'
import { requestedSession } from '../store/shown/navigation'
import type { AppStore } from '../store/store'
import { isChatVisible, isGlobalWorkflowOpen } from '../store/views/workflows'
import { projectTabs } from '../store/workspaces/project-tabs'

type Direction = 'next' | 'previous'

// Each works on the state as it was when the action began.

export function showChat({ setWorkflowPanelOpen, setCurrentView }: AppStore): void {
  setWorkflowPanelOpen(false)
  setCurrentView('chat')
}

export async function openProject({ openFolderAsWorkspace }: AppStore): Promise<void> {
  const title = t('dialogs.openProject.title')
  const folder = await window.vellDesktop.system.openDialog({ title }).catch(() => null)
  if (folder) await openFolderAsWorkspace(folder)
}

/** Without a project the user chooses one first. */
export const beginSession = (state: AppStore): Promise<void> =>
  state.activeWorkspace ? state.createNewSession() : openProject(state)

function isSidePanelVisible(state: AppStore, panel: 'files' | 'diff'): boolean {
  if (isGlobalWorkflowOpen(state)) return false
  const isDiffView = panel === 'diff' && state.currentView === 'diff'
  return isDiffView || (state.currentView === 'chat' && state.chatSidePanel === panel)
}

/** False when the user keeps unsaved edits, or has gone to another workspace meanwhile. */
async function openSidePanel(state: AppStore, panel: 'files' | 'diff'): Promise<boolean> {
  const { activeWorkspace, setChatSidePanel } = state
  if (!activeWorkspace || !(await setChatSidePanel(panel))) return false
  if (useAppStore.getState().activeWorkspace?.id !== activeWorkspace.id) return false
  showChat(state)
  return true
}

export async function toggleSidePanel(state: AppStore, panel: 'files' | 'diff'): Promise<void> {
  if (!isSidePanelVisible(state, panel)) {
    await openSidePanel(state, panel)
    return
  }
  await state.setChatSidePanel(null)
  state.setCurrentView('chat')
}

/** Behind another view, the panel only opens: what can't be seen isn't closed. */
export function toggleChatPart(state: AppStore, isOpen: boolean, toggle: () => void): void {
  if (isChatVisible(state)) {
    toggle()
    return
  }
  showChat(state)
  if (!isOpen) toggle()
}

export async function goToProject(state: AppStore, direction: Direction): Promise<void> {
  const { workspaces, projectTabOrder, activateWorkspace } = state
  const tabs = projectTabs(workspaces, projectTabOrder)
  // Fast presses go on from the project that the last one asked for.
  const current = tabs.findIndex(({ id }) => id === composerWorkspaceId(state))
  const next = adjacentTabIndex(current, tabs.length, direction)
  if (next !== null) await activateWorkspace(tabs[next]!.id, { inChat: true })
}

export async function goToSession(state: AppStore, direction: Direction): Promise<void> {
  const { sessionRuntimes, activeWorkspace, activeSessionRuntimeId, switchSession } = state
  const tabs = sessionTabs(sessionRuntimes, activeWorkspace?.id)
  // Fast presses go on from the tab that the last one asked for.
  const requested = tabs.findIndex(({ sessionPath }) => sessionPath === requestedSession())
  const current =
    requested >= 0
      ? requested
      : tabs.findIndex(({ runtimeId, active }) => runtimeId === activeSessionRuntimeId || active)
  const next = adjacentTabIndex(current, tabs.length, direction)
  if (next === null) return
  showChat(state)
  await switchSession(tabs[next]!.sessionPath!, activeWorkspace?.path)
}

/** The first press brings the session's changes on screen, the second the dialog to commit them. */
export async function requestCommitPushDialog(state: AppStore = useAppStore.getState()) {
  if (!state.activeWorkspace) return
  if (isSidePanelVisible(state, 'diff')) {
    state.setDiffShortcutRequest('commitPush')
  } else if (await openSidePanel(state, 'diff')) {
    state.setDiffShortcutRequest('review')
  }
}
