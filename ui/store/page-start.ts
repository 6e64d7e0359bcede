import type { SessionRuntimeInfo } from '../../shared/types/workspace'
import { inBackground } from '../failures'
import { subscribeAppliedTheme, syncWindowBackground } from '../model/themes/apply-theme'
import { useAppStore } from './index'

/** Fills the page at its start; whatever fails along the way is loaded anew when it is needed. */
export async function initialize(): Promise<void> {
  const bridge = window.vellDesktop
  const store = useAppStore.getState()
  subscribeAppliedTheme(syncWindowBackground)
  await Promise.all([store.loadSettings(), store.loadWorkspaces()])
  const opensHome = useAppStore.getState().settings?.openToHomeOnLaunch ?? true

  inBackground(bridge.session.listRuntimes().then(adoptRuntimes))
  store.setCurrentView(opensHome ? 'home' : 'chat')
  useAppStore.setState({ isPageReady: true })
  inBackground(
    bridge.vell.getStatus().then(({ engine }) => {
      if (engine) useAppStore.setState({ vellEngine: engine })
    }),
  )
  void store.loadAgentInstallInfo()
  void store.refreshSessionList()
  void store.refreshWorkflowRuns()
  void store.loadTags()
  void store.loadArchivedSessions()
  void store.loadNotes()
  void store.checkForUpdates()

  const isResumed = await store.openLastSession()
  // Behind the home screen no agent starts before it is needed, and none can without a project.
  if (!opensHome && !isResumed && useAppStore.getState().activeWorkspace) {
    inBackground(store.startVell().then(store.refreshSessionStats))
  }
}

/** Tabs stand in main's order, also when the record of a later one was pushed before. */
function adoptRuntimes(runtimes: SessionRuntimeInfo[]): void {
  runtimes.forEach(useAppStore.getState().handleSessionRuntime)
  useAppStore.setState(({ sessionRuntimes }) => {
    const listed = runtimes.map(({ runtimeId }) => [runtimeId, sessionRuntimes[runtimeId]!])
    return { sessionRuntimes: { ...Object.fromEntries(listed), ...sessionRuntimes } }
  })
}
