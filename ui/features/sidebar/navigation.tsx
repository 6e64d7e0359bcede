/*
 * Renders the sidebar's main navigation in two groups, one for working in the workspace and one
 * for watching activity. Most entries switch the store's current view and light up when it is
 * theirs. Workflows and New task differ: they open a panel and a launcher, whose state is kept
 * apart from the view.
 */
import {
  Activity,
  LayoutDashboard,
  ListPlus,
  MessageSquare,
  MessagesSquare,
  Workflow,
} from 'lucide-react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import { SidebarItem } from './sidebar-item'

export function Navigation() {
  return (
    <nav className="sidebar-navigation">
      <WorkspaceEntries />
      <ActivityEntries />
    </nav>
  )
}

function WorkspaceEntries() {
  const { t } = useTranslation()
  const view = useAppStore((state) => state.currentView)
  // Needed only for the tooltip of the new task entry.
  const agent = useAppStore(selectAgentLabel)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const setSessionsScope = useAppStore((state) => state.setSessionsScope)
  const setTaskLauncherOpen = useAppStore((state) => state.setTaskLauncherOpen)
  return (
    <section className="sidebar-section">
      <h2 className="sidebar-caption">{t('sidebar.nav.workspaceSection')}</h2>
      <SidebarItem
        icon={<MessageSquare />}
        label={t('sidebar.nav.chat')}
        isActive={view === 'chat'}
        onClick={() => setCurrentView('chat')}
      />
      <SidebarItem
        icon={<MessagesSquare />}
        label={t('sidebar.nav.sessions')}
        title={t('sidebar.nav.sessionsTitle')}
        isActive={view === 'sessions'}
        onClick={() => {
          // The link above the recent sessions opens the same view with the scope 'all', so the
          // scope has to be set here each time instead of relying on what was left behind.
          setSessionsScope('current')
          setCurrentView('sessions')
        }}
      />
      <SidebarItem
        icon={<ListPlus />}
        label={t('missionControl.newTask')}
        title={t('sidebar.nav.newTaskTitle', {
          agent,
        })}
        onClick={() => setTaskLauncherOpen(true)}
      />
    </section>
  )
}

function ActivityEntries() {
  const { t } = useTranslation()
  const view = useAppStore((state) => state.currentView)
  const workspace = useAppStore((state) => state.activeWorkspace)
  // Lit only when the open panel shows the unfiltered runs of the active workspace. A panel that
  // is filtered or belongs to another workspace does not count. As this is independent of the
  // current view, the entry can be lit together with another, for example Timeline.
  const showsItsRuns = useAppStore(
    (state) =>
      state.activeWorkspace !== null &&
      state.workflowPanelOpen &&
      !state.workflowPanelFilter &&
      state.workflowPanelWorkspaceId === state.activeWorkspace.id,
  )
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const setWorkflowPanelOpen = useAppStore((state) => state.setWorkflowPanelOpen)
  // Called with the active workspace's id, or with null when there is none, so the entry can be
  // used without a project.
  const openWorkflowRuns = useAppStore((state) => state.openWorkflowRunsForWorkspace)
  // Undefined without a workspace. The caption then drops its suffix and the tooltips use the
  // wording without a project.
  const project = workspace?.name
  return (
    <section className="sidebar-section">
      <h2 className="sidebar-caption">
        <span className="truncate">
          {t('sidebar.nav.activitySection')}
          {project && ` · ${project}`}
        </span>
      </h2>
      <SidebarItem
        icon={<LayoutDashboard />}
        label={t('sidebar.nav.missionControl')}
        title={t('sidebar.nav.missionControlTitle')}
        isActive={view === 'mission-control'}
        onClick={() => {
          // The panel is separate from the view, so switching the view alone would leave it marked
          // as open.
          setWorkflowPanelOpen(false)
          setCurrentView('mission-control')
        }}
      />
      <SidebarItem
        icon={<Workflow />}
        label={t('sidebar.nav.workflows')}
        title={
          project
            ? t('sidebar.nav.workflowsTitleWithProject', { project })
            : t('sidebar.nav.workflowsTitleNoProject')
        }
        isActive={showsItsRuns}
        onClick={() => openWorkflowRuns(workspace?.id ?? null)}
      />
      <SidebarItem
        icon={<Activity />}
        label={t('sidebar.nav.timeline')}
        title={
          project
            ? t('sidebar.nav.timelineTitleWithProject', { project })
            : t('sidebar.nav.timeline')
        }
        isActive={view === 'timeline'}
        onClick={() => setCurrentView('timeline')}
      />
    </section>
  )
}
