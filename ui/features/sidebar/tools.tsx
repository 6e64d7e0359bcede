import { Package, Puzzle, Settings, Stethoscope, StickyNote, Users, Workflow } from 'lucide-react'
import type { ComponentType } from 'react'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { View } from '../../store/views/views'
import { useGlobalWorkflowOpen } from '../../store/views/visibility'
import { SidebarItem } from './sidebar-item'

export interface Tool {
  /** None shows the workflow runs of all projects. */
  view?: View
  label: TextKey
  title?: TextKey
  Icon: ComponentType
}

export const TOOLS: Tool[] = [
  { view: 'packages', label: 'sidebar.tools.packages', Icon: Package },
  { view: 'notes', label: 'sidebar.tools.notes', Icon: StickyNote },
  { view: 'skills', label: 'common.skills', Icon: Puzzle },
  { view: 'team', label: 'sidebar.tools.team', title: 'sidebar.tools.teamTitle', Icon: Users },
  { view: 'diagnostics', label: 'sidebar.tools.diagnostics', Icon: Stethoscope },
  {
    label: 'sidebar.tools.allWorkflows',
    title: 'sidebar.tools.allWorkflowsTitle',
    Icon: Workflow,
  },
  { view: 'settings', label: 'common.settings', Icon: Settings },
]

export function Tools() {
  const { t } = useTranslation()
  const currentView = useAppStore((state) => state.currentView)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const setWorkflowPanelOpen = useAppStore((state) => state.setWorkflowPanelOpen)
  const openWorkflowRuns = useAppStore((state) => state.openWorkflowRunsForWorkspace)
  const isGlobalWorkflowOpen = useGlobalWorkflowOpen()

  return (
    <section className="sidebar-section sidebar-tools">
      <h2 className="sidebar-caption">{t('sidebar.tools.sectionLabel')}</h2>
      {/* They close the workflow panel themselves: done before the click, it would change what that does. */}
      <div data-workflow-toggle>
        {TOOLS.map(({ view, label, title, Icon }) => {
          const isActive = view
            ? view === currentView && !isGlobalWorkflowOpen
            : isGlobalWorkflowOpen
          return (
            <SidebarItem
              key={label}
              compact
              icon={<Icon />}
              label={t(label)}
              title={title && t(title)}
              isActive={isActive}
              onClick={({ detail }) => {
                if (!view) return openWorkflowRuns(null)
                setWorkflowPanelOpen(false)
                // Whoever double-clicks wants the view, not a glimpse of it.
                setCurrentView(isActive && detail < 2 ? 'chat' : view)
              }}
            />
          )
        })}
      </div>
    </section>
  )
}
