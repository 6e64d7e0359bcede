import { Settings, Users } from 'lucide-react'
import { type TextKey, useTranslation } from '../i18n'
import { useAppStore } from '../store'
import type { View } from '../store/views/views'
import { useGlobalWorkflowOpen } from '../store/views/visibility'
import { Tab } from './tab'

const TOOL_LABELS: Partial<Record<View, TextKey>> = {
  team: 'workspaceTabs.team',
  settings: 'common.settings',
  packages: 'sidebar.tools.packages',
  notes: 'sidebar.tools.notes',
  skills: 'common.skills',
  diagnostics: 'sidebar.tools.diagnostics',
}

/** The name of the tool that takes the place of the project, if one does. */
export function useShownTool(): TextKey | undefined {
  const view = useAppStore((state) => state.currentView)
  const isGlobalWorkflowOpen = useGlobalWorkflowOpen()
  return isGlobalWorkflowOpen ? 'sidebar.tools.allWorkflows' : TOOL_LABELS[view]
}

export function ToolsTab({ tool }: { tool: TextKey }) {
  const { t } = useTranslation()
  const label = t(tool)
  const close = t('workspaceTabs.closeTools')
  return (
    <Tab
      isCurrent
      title={label}
      onClose={() => {
        const { setWorkflowPanelOpen, setCurrentView } = useAppStore.getState()
        setWorkflowPanelOpen(false)
        setCurrentView('chat')
      }}
      closeButton={{ title: close, label: close }}
    >
      {tool === 'workspaceTabs.team' ? <Users /> : <Settings />}
      <span className="truncate">{label}</span>
    </Tab>
  )
}
