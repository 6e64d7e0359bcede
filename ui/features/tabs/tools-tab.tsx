import { Settings, Users } from 'lucide-react'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { useGlobalWorkflowOpen } from '../../store/views/visibility'
import { TOOLS } from '../sidebar/tools'
import { Tab } from './tab'

/** The name of the tool that takes the place of the project, if one does. */
export function useShownTool(): TextKey | undefined {
  const view = useAppStore((state) => state.currentView)
  const isGlobalWorkflowOpen = useGlobalWorkflowOpen()
  const tool = TOOLS.find((one) => one.view === (isGlobalWorkflowOpen ? undefined : view))
  return tool?.view === 'team' ? 'workspaceTabs.team' : tool?.label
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
