import './status-bar.css'
import { DollarSign, Layers, LoaderCircle, Settings, Shrink, SquareTerminal } from 'lucide-react'
import { leaveFocusToComposer } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { ShowSidebarButton } from '../../controls/show-sidebar-button'
import { StatusDot } from '../../controls/status-dot'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { countPromptsWaitingElsewhere, formatPromptsWaiting } from '../../store/agent/dialogs'
import { agentStateText, installTooltip, processDot, selectAgentLabel } from '../../store/labels'
import { ProjectBranchSelector } from '../git/branches/project-branch-selector'
import { contextPercent } from './figures'
import { WorkflowRunsToggle } from './workflow-runs-toggle'

/** One line along the bottom: what the agent does, and what the session has used. */
export function StatusBar() {
  const workspace = useAppStore((state) => state.activeWorkspace)
  return (
    <footer className="status-bar">
      <AgentState />
      {workspace && (
        <ProjectBranchSelector key={workspace.id + workspace.path} workspaceId={workspace.id} />
      )}
      <Turn />
      <WaitingElsewhere />
      <span className="status-bar-gap" />
      <WorkflowRunsToggle />
      <SessionFigures />
      <Buttons />
    </footer>
  )
}

function AgentState() {
  const { t } = useTranslation()
  const vellStatus = useAppStore((state) => state.vellStatus)
  const vellPid = useAppStore((state) => state.vellPid)
  const vellEngine = useAppStore((state) => state.vellEngine)
  const agentInstallInfo = useAppStore((state) => state.agentInstallInfo)
  const agent = selectAgentLabel({ vellEngine })
  const isMissing = agentInstallInfo?.found === false
  return (
    <span className="status-bar-agent" title={installTooltip(agentInstallInfo, agent, t)}>
      <StatusDot {...(isMissing ? { tone: 'error' } : processDot(vellStatus))} />
      <span className="truncate">
        {agentStateText({ vellStatus, vellPid, vellEngine, agentInstallInfo }, t)}
      </span>
    </span>
  )
}

function Turn() {
  const { t } = useTranslation()
  const isStreaming = useAppStore((state) => state.isStreaming)
  const steering = useAppStore((state) => state.pendingSteering.length)
  const followUps = useAppStore((state) => state.pendingFollowUp.length)
  return (
    <>
      {isStreaming && (
        <span className="status-bar-accent">
          <LoaderCircle className="spinning" />
          {t('statusBar.streaming')}
        </span>
      )}
      {steering > 0 && (
        <span className="status-bar-warning">
          {t('statusBar.steerQueued', { count: steering })}
        </span>
      )}
      {followUps > 0 && (
        <span className="status-bar-warning">
          {t('statusBar.followUpQueued', { count: followUps })}
        </span>
      )}
    </>
  )
}

function WaitingElsewhere() {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const count = useAppStore((state) =>
    countPromptsWaitingElsewhere(state.pendingPromptCounts, state.activeWorkspace?.id),
  )
  if (count === 0) return null
  return (
    <span className="status-bar-warning" title={t('statusBar.waitingOnPromptElsewhere', { agent })}>
      {formatPromptsWaiting(count)}
    </span>
  )
}

function SessionFigures() {
  const { t, language } = useTranslation()
  const usage = useAppStore((state) => state.sessionStats?.contextUsage)
  const cost = useAppStore((state) => state.sessionStats?.cost ?? 0)
  const isCompacting = useAppStore((state) => state.sessionState?.isCompacting === true)
  const compactContext = useAppStore((state) => state.compactContext)
  const grouped = (count: number) => new Intl.NumberFormat(language).format(count)
  return (
    <>
      {usage && (
        <>
          <span
            title={t('statusBar.contextUsage', {
              tokens: usage.tokens == null ? '?' : grouped(usage.tokens),
              contextWindow: grouped(usage.contextWindow),
            })}
          >
            <Layers />
            {contextPercent(usage)}%
          </span>
          <button
            type="button"
            className="quiet"
            title={t('statusBar.compactContextTitle')}
            disabled={isCompacting}
            onClick={({ currentTarget }) => {
              void compactContext()
              leaveFocusToComposer(currentTarget)
            }}
          >
            {isCompacting ? <LoaderCircle className="spinning" /> : <Shrink />}
            {t(isCompacting ? 'statusBar.compacting' : 'statusBar.compact')}
          </button>
        </>
      )}
      {cost > 0 && (
        <span>
          <DollarSign />${cost.toFixed(2)}
        </span>
      )}
    </>
  )
}

function Buttons() {
  const { t } = useTranslation()
  const sidebarOpen = useAppStore((state) => state.sidebarOpen)
  const terminalOpen = useAppStore((state) => state.terminalOpen)
  const toggleTerminal = useAppStore((state) => state.toggleTerminal)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  return (
    <>
      {!sidebarOpen && <ShowSidebarButton />}
      <IconButton
        title={t(terminalOpen ? 'statusBar.hideTerminal' : 'statusBar.showTerminal')}
        className={terminalOpen ? 'status-bar-accent' : ''}
        onClick={toggleTerminal}
      >
        <SquareTerminal />
      </IconButton>
      <IconButton title={t('common.settings')} onClick={() => setCurrentView('settings')}>
        <Settings />
      </IconButton>
    </>
  )
}
