import './tabs.css'
import { Boxes, GitBranchPlus, Plus } from 'lucide-react'
import { runMenuAction } from '../../commands/actions'
import { useTitleWithShortcut } from '../../commands/shortcut-title'
import { IconButton } from '../../controls/icon-button'
import { ShowSidebarButton } from '../../controls/show-sidebar-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { ProjectTabs } from './project-tabs'
import { SessionTabs } from './session-tabs'
import { TabStrip } from './tab-strip'
import { ToolsTab, useShownTool } from './tools-tab'

/** The projects, and below them the open sessions of the active one. */
export function WorkspaceTabs() {
  const { t } = useTranslation()
  const sidebarOpen = useAppStore((state) => state.sidebarOpen)
  const tool = useShownTool()
  return (
    <header className="workspace-tabs">
      <nav className="tabs-row" aria-label={t('common.project')}>
        {!sidebarOpen && <ShowSidebarButton />}
        <TabStrip>
          <ProjectTabs isToolShown={tool !== undefined} />
          {tool && <ToolsTab key={tool} tool={tool} />}
        </TabStrip>
        <NewTabButtons />
      </nav>
      <SessionTabs />
    </header>
  )
}

function NewTabButtons() {
  const { t } = useTranslation()
  const createWorktreeTab = useAppStore((state) => state.createWorktreeTab)
  const setLinkedTaskDialog = useAppStore((state) => state.setLinkedTaskDialog)
  const newSession = t('workspaceTabs.newSessionAriaLabel')
  return (
    <>
      <IconButton
        title={useTitleWithShortcut(newSession, 'newSession')}
        label={newSession}
        onClick={() => runMenuAction('menu:new-session')}
      >
        <Plus />
      </IconButton>
      <IconButton
        title={t('workspaceTabs.newIsolatedTabTitle')}
        label={t('workspaceTabs.newIsolatedTabAriaLabel')}
        onClick={() => void createWorktreeTab()}
      >
        <GitBranchPlus />
      </IconButton>
      <IconButton
        title={t('workspaceTabs.newLinkedTaskTitle')}
        label={t('workspaceTabs.newLinkedTaskAriaLabel')}
        onClick={() => setLinkedTaskDialog({ view: 'start' })}
      >
        <Boxes />
      </IconButton>
    </>
  )
}
