import './app.css'
import { FolderOpen } from 'lucide-react'
import { useEffect, useState } from 'react'
import { runMenuAction } from '../commands/actions'
import { handleAppShortcut, handleAppShortcutAfterTarget } from '../commands/app-shortcuts'
import {
  emitVoiceShortcut,
  handleAppShortcutRelease,
  releasePushToTalk,
} from '../commands/voice-shortcut'
import { useContextMenu } from '../controls/context-menu'
import { lazily, PartBoundary } from '../controls/lazily'
import { PassingTime } from '../controls/relative-time-label'
import { getSelectedText } from '../controls/selected-text'
import { buildDefaultContextMenu } from '../controls/text-menus'
import { isTextField } from '../controls/typing'
import { Sidebar } from '../features/sidebar/sidebar'
import { StatusBar } from '../features/status/status-bar'
import { WorkspaceTabs } from '../features/tabs/workspace-tabs'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'
import { useOutsideChanges } from '../store/outside-changes'
import { useInitialize, useVellEvents } from '../store/subscriptions'
import { useChatVisible, useGlobalWorkflowOpen } from '../store/views/visibility'
import { isGlobalWorkflowOpen } from '../store/views/workflows'
import { TeamPackageBanner, UpdateBanner } from './banners'
import { ChatToolRail } from './chat-tool-rail'
import { useFolderDrop } from './folder-drop'
import { PAGE_DIALOGS } from './page-dialogs'
import { VIEWS } from './views'

const RepoBar = lazily(async () => (await import('../features/git/linked-tasks/repo-bar')).RepoBar)
const WorkflowNavigator = lazily(
  async () => (await import('../features/workflows/workflow-navigator')).WorkflowNavigator,
)

export function App() {
  useVellEvents()
  useMenuActions()
  useInitialize()
  useOutsideChanges()
  const isPageReady = useAppStore((state) => state.isPageReady)
  return isPageReady && <Page />
}

function Page() {
  const isDraggingFolder = useFolderDrop()
  const defaultMenu = useDefaultContextMenu()
  useAppShortcuts()
  useRoomForPage()
  const hasChrome = useAppStore((state) => state.currentView !== 'home')
  const hasRepositories = useAppStore((state) => state.activeWorkspace?.kind === 'repoSet')
  const sidebarOpen = useAppStore((state) => state.sidebarOpen)
  const hasFloatingRuns = useAppStore(
    (state) => state.workflowPanelOpen && !isGlobalWorkflowOpen(state),
  )
  const isChatVisible = useChatVisible()
  const isDrawn = useFirstDrawing()

  return (
    <PassingTime>
      {isDraggingFolder && <DropOverlay />}
      <div className="app">
        <TeamPackageBanner />
        <UpdateBanner />
        {/* On every view but home: the sidebar, the tabs above the views, the status bar below. */}
        <div className="app-body">
          {hasChrome && sidebarOpen && (
            <PartBoundary>
              <Sidebar />
            </PartBoundary>
          )}
          <div className="app-column">
            {hasChrome && (
              <PartBoundary>
                <WorkspaceTabs />
              </PartBoundary>
            )}
            {hasChrome && hasRepositories && <RepoBar />}
            <div className="app-row">
              <Views isDrawn={isDrawn} />
              {isChatVisible && (
                <PartBoundary>
                  <ChatToolRail />
                </PartBoundary>
              )}
            </div>
          </div>
        </div>
        {hasChrome && (
          <PartBoundary>
            <StatusBar />
          </PartBoundary>
        )}
      </div>
      {hasChrome && hasFloatingRuns && <WorkflowNavigator />}
      {isDrawn && Object.entries(PAGE_DIALOGS).map(([name, Dialog]) => <Dialog key={name} />)}
      {defaultMenu}
    </PassingTime>
  )
}

const PAINT_PATIENCE_MS = 1000

/** False until the page has shown something: what is out of sight waits for that. */
function useFirstDrawing(): boolean {
  const [isDrawn, setIsDrawn] = useState(false)
  useEffect(() => {
    const paints = new PerformanceObserver((list) => {
      if (list.getEntriesByName('first-contentful-paint').length > 0) setIsDrawn(true)
    })
    paints.observe({ type: 'paint', buffered: true })
    // A window out of sight doesn't paint.
    const timer = setTimeout(() => setIsDrawn(true), PAINT_PATIENCE_MS)
    return () => {
      paints.disconnect()
      clearTimeout(timer)
    }
  }, [])
  return isDrawn
}

function Views({ isDrawn }: { isDrawn: boolean }) {
  const currentView = useAppStore((state) => state.currentView)
  const isReplaced = useGlobalWorkflowOpen() && currentView !== 'home'
  const Chat = VIEWS.chat
  const Current = currentView === 'chat' ? undefined : VIEWS[currentView]

  return (
    <main className="app-main">
      {/* The chat stays mounted, so that a draft, the scroll position and a live turn survive. */}
      <div className="app-view" hidden={currentView !== 'chat' || isReplaced}>
        {(isDrawn || currentView === 'chat') && <Chat />}
      </div>
      {Current && (
        <div className="app-view" hidden={isReplaced}>
          <Current />
        </div>
      )}
      {isReplaced && <WorkflowNavigator embedded />}
    </main>
  )
}

function DropOverlay() {
  const { t } = useTranslation()
  return (
    <div className="drop-overlay" role="status">
      <FolderOpen />
      <strong>{t('app.dropFolder.title')}</strong>
      <span>{t('app.dropFolder.description')}</span>
    </div>
  )
}

/** In a window too narrow for both, the sidebar makes room for the page until there is more. */
function useRoomForPage(): void {
  useEffect(() => {
    const narrow = matchMedia('(width < 40rem)')
    let gaveWay = false
    const adapt = () => {
      const { sidebarOpen, toggleSidebar } = useAppStore.getState()
      const opens = !narrow.matches && gaveWay && !sidebarOpen
      gaveWay = narrow.matches && sidebarOpen
      if (gaveWay || opens) toggleSidebar()
    }
    adapt()
    narrow.addEventListener('change', adapt)
    return () => narrow.removeEventListener('change', adapt)
  }, [])
}

function useMenuActions(): void {
  useEffect(() => window.vellDesktop.onMenuAction(runMenuAction), [])
}

function useAppShortcuts(): void {
  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    const early = { signal, capture: true }
    document.addEventListener('keydown', handleAppShortcut, early)
    document.addEventListener('keydown', handleAppShortcutAfterTarget, { signal })
    document.addEventListener('keyup', handleAppShortcutRelease, early)
    window.addEventListener('blur', releasePushToTalk, { signal })
    const unsubscribe = window.vellDesktop.voice.onShortcut(() => emitVoiceShortcut('toggle'))
    return () => {
      listening.abort()
      unsubscribe()
    }
  }, [])
}

/** For every right-click that no component has a menu for. */
function useDefaultContextMenu() {
  const { show, ContextMenuComponent } = useContextMenu()
  useEffect(() => {
    const onContextMenu = (event: MouseEvent) => {
      if (!isTextField(event.target) || getSelectedText()) show(event, buildDefaultContextMenu())
    }
    document.addEventListener('contextmenu', onContextMenu)
    return () => document.removeEventListener('contextmenu', onContextMenu)
  }, [show])
  return ContextMenuComponent
}
