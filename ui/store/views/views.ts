import type { Slice } from '../store'
import { isGlobalWorkflowOpen } from './workflows'

export type View =
  | 'home'
  | 'chat'
  | 'settings'
  | 'sessions'
  | 'timeline'
  | 'notes'
  | 'packages'
  | 'skills'
  | 'diagnostics'
  | 'diff'
  | 'team'
  | 'mission-control'

export type ChatSidePanel = 'files' | 'diff' | 'tasks' | 'team' | 'history'

export interface ViewsSlice {
  currentView: View
  /** Before, nobody knows which view the user wants to start with, nor any workspace. */
  isPageReady: boolean
  sidebarOpen: boolean
  terminalOpen: boolean
  reviewOpen: boolean
  fileSearchOpen: boolean
  commandPaletteOpen: boolean
  taskLauncherOpen: boolean
  chatSidePanel: ChatSidePanel | null
  /** What a shortcut asks of the diff view, which clears it. */
  diffShortcutRequest: 'commitPush' | 'review' | null
  setDiffShortcutRequest: (request: ViewsSlice['diffShortcutRequest']) => void
  /** Comes in front of all workflows; the runs of one session or project float above any view. */
  setCurrentView: (view: View) => void
  toggleSidebar: () => void
  toggleTerminal: () => void
  toggleReview: () => void
  toggleFileSearch: () => void
  setCommandPalette: (open: boolean) => void
  setTaskLauncherOpen: (open: boolean) => void
  /** False when the user keeps unsaved edits that the panel would hide. */
  setChatSidePanel: (panel: ChatSidePanel | null) => Promise<boolean>
  openSessionHistory: () => Promise<void>
}

export function sidePanelHidesPreview(panel: ChatSidePanel | null): boolean {
  return panel !== null && panel !== 'files'
}

export const createViewsSlice: Slice<ViewsSlice> = (set, get) => ({
  currentView: 'home',
  isPageReady: false,
  sidebarOpen: true,
  terminalOpen: false,
  reviewOpen: false,
  fileSearchOpen: false,
  commandPaletteOpen: false,
  taskLauncherOpen: false,
  chatSidePanel: null,
  diffShortcutRequest: null,
  setDiffShortcutRequest: (diffShortcutRequest) => set({ diffShortcutRequest }),
  setCurrentView: (currentView) =>
    set((state) => ({
      currentView,
      workflowPanelOpen: state.workflowPanelOpen && !isGlobalWorkflowOpen(state),
    })),
  toggleSidebar: () => set(({ sidebarOpen }) => ({ sidebarOpen: !sidebarOpen })),
  toggleTerminal: () => set(({ terminalOpen }) => ({ terminalOpen: !terminalOpen })),
  toggleReview: () => set(({ reviewOpen }) => ({ reviewOpen: !reviewOpen })),
  toggleFileSearch: () => set(({ fileSearchOpen }) => ({ fileSearchOpen: !fileSearchOpen })),
  setCommandPalette: (commandPaletteOpen) => set({ commandPaletteOpen }),
  setTaskLauncherOpen: (taskLauncherOpen) => set({ taskLauncherOpen }),
  setChatSidePanel: async (panel) => {
    if (!sidePanelHidesPreview(panel)) {
      set({ chatSidePanel: panel })
      return true
    }
    if (!(await get().confirmDiscardEditorChanges())) return false
    set({ chatSidePanel: panel, editorDirty: false })
    return true
  },
  openSessionHistory: async () => {
    await get().setChatSidePanel('history')
  },
})
