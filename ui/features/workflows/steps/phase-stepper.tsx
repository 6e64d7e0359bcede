/*
 * Shows the phases of a run in order, each with its position and how many of its agents are done.
 * The counts come from the run's agents and not from the phase, which is a mere name. The run's
 * status decides whether the current phase still looks active.
 */
import './steps.css'
import { Check, LoaderCircle } from 'lucide-react'
import type { WorkflowRun } from '../../../../shared/types/workflows'
import { isTerminalRun } from '../../../../shared/workflows/run-rules'
import { MoreItems } from '../../../controls/more-items'
import { useTranslation } from '../../../i18n'
import { agentCounts } from '../../../model/workflows/runs'

export function PhaseStepper({ run }: { run: WorkflowRun }) {
  if (run.phases.length === 0) return null
  return (
    <>
      <ol className="workflow-phases">
        {run.phases.map((phase, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: names may repeat
          <Phase key={index} run={run} phase={phase} position={index + 1} />
        ))}
      </ol>
      <MoreItems count={run.morePhases ?? 0} />
    </>
  )
}

function Phase({ run, phase, position }: { run: WorkflowRun; phase: string; position: number }) {
  const { t } = useTranslation()
  // Agents that are not listed count too: one running and six unlisted done agents give 6 of 7.
  const { done, total } = agentCounts(run, phase)
  // Without the first test a phase with no agents would pass as complete, since 0 equals 0.
  const isComplete = total > 0 && done === total
  const isCurrent = phase === run.currentPhase
  // In an ended run the current phase keeps its aria-current mark but loses spinner and accent.
  const isLive = isCurrent && !isTerminalRun(run.status)
  return (
    <li aria-current={isCurrent && 'step'}>
      <span className="workflow-line">
        <span className="muted small">{position}</span>
        {isComplete && <Check className="workflow-tone success" />}
        {!isComplete && isLive && (
          <LoaderCircle className="workflow-tone workflow-accent spinning" />
        )}
        <span className={`truncate${isLive ? ' workflow-tone workflow-accent' : ''}`} title={phase}>
          {phase}
        </span>
      </span>
      <span className="muted small">
        {t('workflows.phaseStepper.agentsProgress', { done, total: total || '—' })}
      </span>
    </li>
  )
}
