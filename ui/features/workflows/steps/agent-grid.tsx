/*
 * Lists the steps of a run as buttons that hand the chosen step to the caller. Each shows its
 * status, a few facts, any error, and whether there is a transcript to open. Whether the run has
 * ended is worked out once for the grid and passed down, since it changes how an unfinished step
 * looks.
 */
import './steps.css'
import { Check, ChevronRight, Circle, CircleX, LoaderCircle } from 'lucide-react'
import { memo } from 'react'
import type {
  WorkflowAgentDetail,
  WorkflowAgentStatus,
  WorkflowRunDetail,
} from '../../../../shared/types/workflows'
import { isTerminalRun } from '../../../../shared/workflows/run-rules'
import { MoreItems } from '../../../controls/more-items'
import { useTranslation } from '../../../i18n'
import { formatTokens } from '../format'

type Select = (agent: WorkflowAgentDetail) => void

/**
 * Steps beyond the listed ones arrive as groups with a count each: groups of 6 and 2 are announced
 * as 8 more, and no groups as 0.
 */
export function AgentGrid({ run, onSelect }: { run: WorkflowRunDetail; onSelect: Select }) {
  const isOver = isTerminalRun(run.status)
  return (
    <>
      <div className="workflow-agents">
        {run.agents.map((agent, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a file may give one id twice
          <AgentButton key={index} agent={agent} isOver={isOver} onSelect={onSelect} />
        ))}
      </div>
      <MoreItems count={run.moreAgents?.reduce((sum, { count }) => sum + count, 0) ?? 0} />
    </>
  )
}

/**
 * Skips drawing while the step object, isOver and onSelect stay the same. The viewer's refresh
 * reuses the objects of unchanged steps for this, so a new onSelect function on each render would
 * undo the gain.
 */
const AgentButton = memo(function AgentButton({
  agent,
  isOver,
  onSelect,
}: {
  agent: WorkflowAgentDetail
  isOver: boolean
  onSelect: Select
}) {
  const { t } = useTranslation()
  // Of the model just the part after the last slash is shown, "a/b/c" as "c", with the whole name
  // in the tooltip.
  const { label, phase, model, error } = agent
  // Zero tokens format to an empty string, which leaves the figure out below.
  const tokens = formatTokens(agent.tokens)
  // Its own session may tell of a step that the run has captured nothing of.
  const hasTranscript = agent.hasHistory || agent.history.length > 0
  return (
    <button type="button" className="workflow-card" onClick={() => onSelect(agent)}>
      <span className="workflow-lines">
        <span className="workflow-line">
          <AgentStatus status={agent.status} isOver={isOver} />
          <strong className="truncate" title={label}>
            {label}
          </strong>
        </span>
        <span className="workflow-line workflow-facts muted small">
          {phase && <span className="truncate">{phase}</span>}
          {model && (
            <span className="truncate" title={model}>
              {model.split('/').at(-1)}
            </span>
          )}
          {tokens && <span>{tokens}</span>}
        </span>
        {error && (
          <span className="truncate workflow-tone error small" title={error}>
            {error}
          </span>
        )}
        <span className="muted small">
          {t(`workflows.agentGrid.${hasTranscript ? 'openTranscript' : 'noTranscriptCaptured'}`)}
        </span>
      </span>
      <ChevronRight className="muted" />
    </button>
  )
})

function AgentStatus({ status, isOver }: { status: WorkflowAgentStatus; isOver: boolean }) {
  const { t } = useTranslation()
  // The icon is the only sign of the status here, so it carries the word for screen readers.
  const named = (word: 'running' | 'done' | 'failed') => ({
    role: 'img',
    'aria-label': t(`chat.subagentPanel.status.${word}`),
  })
  // A step can still be marked as running when its run has ended. It then falls through to the
  // plain circle, so that no spinner turns for work that is over.
  if (status === 'running' && !isOver) {
    return <LoaderCircle {...named(status)} className="workflow-tone workflow-accent spinning" />
  }
  if (status === 'done') return <Check {...named(status)} className="workflow-tone success" />
  if (status === 'error') return <CircleX {...named('failed')} className="workflow-tone error" />
  // Reached by the remaining statuses, such as a skipped step.
  return <Circle className="workflow-idle" />
}
