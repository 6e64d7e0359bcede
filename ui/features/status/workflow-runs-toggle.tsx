import { Workflow } from 'lucide-react'
import { useEffect } from 'react'
import { canAbortRun } from '../../../shared/workflows/run-rules'
import { pollWhileSeen } from '../../controls/poll-while-seen'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { AppStore } from '../../store/store'

/** Those of the active workspace, or of all while there is none. */
const countActiveRuns = ({
  workflowRuns,
  activeWorkspace,
}: Pick<AppStore, 'workflowRuns' | 'activeWorkspace'>): number =>
  workflowRuns.filter(
    ({ status, workspaceId }) =>
      canAbortRun(status) && (!activeWorkspace || workspaceId === activeWorkspace.id),
  ).length

export function WorkflowRunsToggle() {
  const { t } = useTranslation()
  const count = useAppStore(countActiveRuns)
  const isOpen = useAppStore((state) => state.workflowPanelOpen)
  const hasActiveRuns = count > 0
  // Nothing else tells that a run has ended while no list of runs is open.
  useEffect(() => {
    if (hasActiveRuns) return pollWhileSeen(useAppStore.getState().refreshWorkflowRuns)
  }, [hasActiveRuns])
  const text =
    count > 0 ? t('statusBar.workflowCount', { count }) : t('statusBar.workflowsFallback')
  return (
    <button
      type="button"
      className={`quiet${isOpen || count > 0 ? ' status-bar-accent' : ''}`}
      title={t('statusBar.openWorkflowRuns')}
      aria-label={`${t('statusBar.openWorkflowRuns')}: ${text}`}
      // The panel closes on a press anywhere else.
      data-workflow-toggle="true"
      onClick={toggleWorkflowRuns}
    >
      <Workflow />
      {text}
    </button>
  )
}

function toggleWorkflowRuns(): void {
  const { workflowPanelOpen, sessionState, setWorkflowPanelOpen, openWorkflowRunsForSession } =
    useAppStore.getState()
  if (workflowPanelOpen) setWorkflowPanelOpen(false)
  else if (sessionState?.sessionId) openWorkflowRunsForSession(sessionState.sessionId)
  else setWorkflowPanelOpen(true)
}
