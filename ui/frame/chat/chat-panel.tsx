import './panel.css'
import { useEffect } from 'react'
import { typesetter } from '../../chat/markdown/formula'
import { colouring } from '../../chat/markdown/line-numbered-code'
import { inBackground } from '../../failures'
import { useAppStore } from '../../store'
import { newSessionViewWorkspaceId } from '../../store/agent/process'
import { isFileWatchDemanded, useChatVisible } from '../../store/views/visibility'
import { CHAT_PANES } from '../panes'
import { ChatColumn } from './chat-column'
import { PANE_GRID_AREA, resolvePaneGrid } from './pane-layout'
import { SidePanel } from './side-panel'
import { useChatPanes } from './use-chat-panes'
import { useChatSearch } from './use-chat-search'

/** The chat screen: the conversation, and around it the panes that the user opens. */
export function ChatPanel() {
  const isVisible = useChatVisible()
  const { rowRef, layout, sidePanel } = useChatPanes(isVisible)
  const search = useChatSearch(isVisible)
  useNewSessionAgent(isVisible)
  useFileWatch()
  useEffect(fetchTypesetting, [])
  const { review: ReviewRail, terminal: TerminalPanel, fileSearch: FileSearch } = CHAT_PANES
  const isFileSearchOpen = useAppStore((state) => state.fileSearchOpen)
  const toggleFileSearch = useAppStore((state) => state.toggleFileSearch)

  return (
    <div className="chat-panel">
      <div ref={rowRef} className="chat-panes" style={resolvePaneGrid(layout)}>
        <div className="chat-pane" style={{ gridArea: PANE_GRID_AREA.chat }}>
          <ChatColumn isVisible={isVisible} search={search} />
        </div>
        {layout.sidePanel && sidePanel && <SidePanel placement={layout.sidePanel} {...sidePanel} />}
        {layout.review && <ReviewRail placement={layout.review} />}
      </div>
      <TerminalPanel />
      <FileSearch isOpen={isFileSearchOpen} onClose={toggleFileSearch} />
    </div>
  )
}

/** An empty new session gets its agent as soon as it is looked at. */
function useNewSessionAgent(isVisible: boolean): void {
  const workspaceId = useAppStore(newSessionViewWorkspaceId)
  useEffect(() => {
    if (isVisible && workspaceId) useAppStore.getState().ensureNewSessionStarted()
  }, [isVisible, workspaceId])
}

function useFileWatch(): void {
  const isDemanded = useAppStore(isFileWatchDemanded)
  useEffect(() => {
    const tell = (demanded: boolean) =>
      inBackground(window.vellDesktop.files.setWatchDemand(demanded))
    tell(isDemanded)
    return () => tell(false)
  }, [isDemanded])
}

/** While nobody waits, so that the first formula doesn't move what stands below it. */
function fetchTypesetting(): () => void {
  const waiting = requestIdleCallback(() => {
    for (const code of [typesetter, colouring]) inBackground(code.load())
  })
  return () => cancelIdleCallback(waiting)
}
