import './sidebar.css'
import { House, PanelLeftClose } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { resolveSidebarWidth } from '../../../shared/settings/layout'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { PRODUCT_NAME } from '../../controls/product'
import { ResizeHandle } from '../../controls/resize-handle'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { hasMixedSessionEngines } from '../sessions/labels'
import { StatusPopover } from '../status/status-popover'
import { ArchivedSessions } from './archived-sessions'
import { Navigation } from './navigation'
import { ProjectSection } from './project-section'
import { RecentSessions } from './recent-sessions'
import { ShowsEngines } from './session-row'
import { Tools } from './tools'

/** Where the user is, and the ways to everywhere else. */
export function Sidebar() {
  const { width, resize, save } = useSidebarWidth()
  const sidebar = useRef<HTMLElement>(null)
  useComposerFocusAfter(sidebar)
  return (
    <>
      <aside ref={sidebar} className="sidebar" style={{ width }}>
        <Header />
        <div className="sidebar-body">
          <ProjectSection />
          <Navigation />
          <Sessions />
        </div>
        <Tools />
      </aside>
      <ResizeHandle onResize={resize} onResizeEnd={save} />
    </>
  )
}

function Header() {
  const { t } = useTranslation()
  const toggleSidebar = useAppStore((state) => state.toggleSidebar)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  return (
    <header className="sidebar-header">
      <StatusPopover />
      <IconButton
        title={t('sidebar.header.homeTitle')}
        label={t('sidebar.header.homeAriaLabel')}
        onClick={() => setCurrentView('home')}
      >
        <House />
      </IconButton>
      <strong className="truncate">{PRODUCT_NAME}</strong>
      <IconButton title={t('sidebar.header.closeSidebar')} onClick={toggleSidebar}>
        <PanelLeftClose />
      </IconButton>
    </header>
  )
}

function Sessions() {
  const sessions = useAppStore((state) => state.sessionList)
  const marks = useAppStore((state) => state.archivedSessions)
  const showsEngines = useMemo(() => hasMixedSessionEngines(sessions), [sessions])
  const [recent, archived] = useMemo(() => {
    const isArchived = ({ sessionId }: SessionListEntry) => sessionId in marks
    return [sessions.filter((entry) => !isArchived(entry)), sessions.filter(isArchived)]
  }, [sessions, marks])
  return (
    <ShowsEngines value={showsEngines}>
      <RecentSessions sessions={recent} />
      {archived.length > 0 && <ArchivedSessions sessions={archived} />}
    </ShowsEngines>
  )
}

function useSidebarWidth() {
  const stored = useAppStore((state) => state.settings?.sidebarWidth)
  const saveSidebarWidth = useAppStore((state) => state.saveSidebarWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  // The handle keeps the callbacks of the press for the whole drag.
  const latest = useRef<number | null>(null)
  const shown = () => resolveSidebarWidth(latest.current, stored)

  return {
    width: resolveSidebarWidth(dragged, stored),
    resize: (delta: number) => {
      latest.current = resolveSidebarWidth(shown() + delta)
      setDragged(latest.current)
    },
    save: () => inBackground(saveSidebarWidth(shown())),
  }
}
