/*
 * Draws one run as a single large button that hands the run to onOpen. The bar's width comes from
 * the agent counts and its tone from the status, while phase, tokens, cost and pause reason take
 * up room only when the run has them.
 */
import { ChevronRight, GitBranch } from 'lucide-react'
import { memo } from 'react'
import type { WorkflowRun } from '../../../shared/types/workflows'
import { isTerminalRun } from '../../../shared/workflows/run-rules'
import { useTranslation } from '../../i18n'
import { agentCounts } from '../../model/workflows/runs'
import { formatCost, formatTokens } from './format'
import { RunTitle } from './run-status'

/**
 * Memo compares the props by identity: a run changed in place would not redraw the card, and a new
 * onOpen on each render would redraw it every time.
 */
export const RunCard = memo(function RunCard({
  run,
  onOpen,
}: {
  run: WorkflowRun
  onOpen: (run: WorkflowRun) => void
}) {
  const { t } = useTranslation()
  const { done, running, total, percent } = agentCounts(run)
  const { status, currentPhase, pauseReason, tokenUsage } = run
  // The bar tests for 'failed' before it uses this tone; the current phase uses it directly.
  const liveTone = isTerminalRun(status) ? '' : 'workflow-accent'
  // Missing usage falls to the default of 0 and gives an empty string, which drops the span. 1234
  // becomes "1.2k tok", a cost of 0.5 "$0.50".
  const tokens = formatTokens(tokenUsage?.total)
  const cost = formatCost(tokenUsage?.cost)
  // usePanelFocus finds the card by its class workflow-run, to give it the focus again on the way
  // back to the list.
  return (
    <button type="button" className="workflow-card workflow-run" onClick={() => onOpen(run)}>
      <span className="workflow-lines">
        <RunTitle run={run} />
        <span className="workflow-line muted small">
          <GitBranch />
          <span className="truncate" title={run.cwd}>
            {run.workspaceName}
          </span>
          <span>{t('workflows.card.agentsProgress', { done, total })}</span>
          {running > 0 && <span>{t('workflows.card.activeCount', { count: running })}</span>}
        </span>
        <span className={`workflow-bar workflow-tone ${status === 'failed' ? 'error' : liveTone}`}>
          <span style={{ width: `${percent}%` }} />
        </span>
        <span className="workflow-line workflow-facts muted small">
          {currentPhase && (
            <span className={`truncate workflow-tone ${liveTone}`}>{currentPhase}</span>
          )}
          {tokens && <span>{tokens}</span>}
          {cost && <span>{cost}</span>}
          {pauseReason && (
            <span className="truncate workflow-tone warning" title={pauseReason}>
              {pauseReason}
            </span>
          )}
        </span>
      </span>
      <ChevronRight className="muted" />
    </button>
  )
})
