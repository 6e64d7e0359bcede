/*
 * Turns the status and activity of a running session into one icon with a spoken label, or into
 * nothing when there is no state to show.
 */
import './runtime-indicator.css'
import { CircleAlert, CircleCheck, CircleX, LoaderCircle } from 'lucide-react'
import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../../shared/agent/engine'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { useTranslation } from '../../i18n'

type Runtime = Pick<SessionRuntimeInfo, 'activity' | 'status' | 'engine'>

const STATES = {
  working: { Icon: LoaderCircle, label: 'sessions.runtime.working' },
  'needs-approval': { Icon: CircleAlert, label: 'sessions.runtime.needsApproval' },
  completed: { Icon: CircleCheck, label: 'sessions.runtime.completed' },
  failed: { Icon: CircleX, label: 'sessions.runtime.failed' },
} as const

/**
 * The order decides: starting counts as working whatever the activity says, and an activity
 * outranks an error status. So completed with status error shows completed, and an error shows as
 * failed only when there is no activity.
 */
function shownState({ activity, status }: Runtime): keyof typeof STATES | null {
  if (status === 'starting') return 'working'
  return activity ?? (status === 'error' ? 'failed' : null)
}

/** What a session's agent is doing, for a row or a tab. */
export function SessionRuntimeIndicator({ runtime }: { runtime: Runtime }) {
  const { t } = useTranslation()
  const state = shownState(runtime)
  if (!state) return null
  const { Icon, label } = STATES[state]
  // The label's text names the agent, so an unnamed one gets the default name.
  const agent = agentEngineLabel(runtime.engine) ?? DEFAULT_AGENT_ENGINE_LABEL
  return (
    <Icon
      className={`runtime-indicator runtime-${state}${state === 'working' ? ' spinning' : ''}`}
      role="img"
      aria-hidden={false}
      aria-label={t(label, { agent })}
    />
  )
}
