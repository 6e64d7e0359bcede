/*
 * Draws the runs of the current scope as cards, 200 at first and up to 200 more for each request,
 * or a hint when the scope has none. It is told to hide rather than being unmounted, so the number
 * of rows reached is kept as well. The scope also decides which hint an empty list gets.
 */
import { Workflow } from 'lucide-react'
import { memo, useState } from 'react'
import type { WorkflowRun } from '../../../shared/types/workflows'
import { MoreRows } from '../../controls/more-items'
import { useTranslation } from '../../i18n'
import { runKey } from '../../model/workflows/runs'
import { RichText } from '../../rich-text'
import { RunCard } from './run-card'
import type { RunScope } from './use-run-scope'

/** A project can bring thousands, with any dates, and one that must be stopped may stand below them. */
const RUNS_AT_ONCE = 200

export const RunList = memo(function RunList({
  scope,
  hidden,
  onOpen,
}: {
  scope: RunScope
  /** It stays behind an open run, and so keeps its scroll position. */
  hidden: boolean
  onOpen: (run: WorkflowRun) => void
}) {
  // With 450 runs the list shows 200, then 400, then all, and MoreRows is given 250, 50 and
  // finally -150.
  const [most, setMost] = useState(RUNS_AT_ONCE)
  // Hooks must stay above this return, since a refresh can fill or empty the list between two
  // renders.
  if (scope.runs.length === 0) return !hidden && <NoRuns scope={scope} />
  return (
    <ul className="workflow-body workflow-runs" hidden={hidden}>
      {scope.runs.slice(0, most).map((run) => (
        <li key={runKey(run)}>
          <RunCard run={run} onOpen={onOpen} />
        </li>
      ))}
      <MoreRows count={scope.runs.length - most} onShow={() => setMost(most + RUNS_AT_ONCE)} />
    </ul>
  )
})

function NoRuns({ scope: { sessionId, workspace } }: { scope: RunScope }) {
  const { t } = useTranslation()
  // An empty name falls back too, not just a missing workspace.
  const name = workspace?.name || t('workflows.panel.thisProjectFallback')
  return (
    <div className="workflow-empty muted">
      <Workflow />
      <p>
        {sessionId ? (
          t('workflows.panel.noRunsSessionDetail')
        ) : workspace ? (
          t('workflows.panel.noRunsProjectDetail', { name })
        ) : (
          <RichText text="workflows.panel.runCommandHint" elements={{ cmd: <code /> }} />
        )}
      </p>
    </div>
  )
}
