/*
 * Heads the detail view of a run with its title and place, the controls its status allows, notices
 * and key figures. useRunControl carries out stop and resume: it reports the action under way as
 * pending and the outcome as feedback, and is given onRefresh, which the refresh button also calls
 * directly.
 */
import { ArrowLeft, GitBranch, LoaderCircle, Play, RefreshCw, Square } from 'lucide-react'
import type { WorkflowRun } from '../../../shared/types/workflows'
import { isWorkflowActionAllowed } from '../../../shared/workflows/run-rules'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { agentCounts } from '../../model/workflows/runs'
import { formatCost, formatDuration, formatTokens } from './format'
import { leaveFocusToPanel } from './panel-hooks'
import { RunTitle } from './run-status'
import { useRunControl } from './use-run-control'

/**
 * The action goes to the permission check and to control, and names the title text; the word names
 * the label texts. They differ for stop, which uses "stopTitle" but "abortButtonLabel". As
 * constants, both keep their literal types in the keys built from them.
 */
const CONTROLS = [
  { action: 'stop', word: 'abort', Icon: Square },
  { action: 'resume', word: 'resume', Icon: Play },
] as const

export function RunHeader({
  run,
  onBack,
  onRefresh,
}: {
  run: WorkflowRun
  onBack: () => void
  onRefresh: () => void
}) {
  const { t } = useTranslation()
  // While an action is pending all control buttons are disabled, but just the one pressed shows
  // the spinner.
  const { pending, feedback, control } = useRunControl(run, onRefresh)
  // Either one is enough for the notice; a hint without a reason follows the general paused text.
  const { pauseReason, resetHint } = run
  // Judged anew on each render, so a button leaves as soon as the run's status no longer allows
  // its action.
  const allowed = CONTROLS.filter(({ action }) => isWorkflowActionAllowed(action, run.status))
  return (
    <>
      <div className="workflow-line workflow-run-heading">
        <IconButton title={t('workflows.detail.backAriaLabel')} onClick={onBack}>
          <ArrowLeft />
        </IconButton>
        <div className="workflow-lines">
          <RunTitle run={run} />
          <span className="workflow-line muted small">
            <GitBranch />
            <span className="truncate" title={run.cwd}>
              {run.workspaceName} · {run.cwd}
            </span>
          </span>
        </div>
        <div className="workflow-line">
          {allowed.map(({ action, word, Icon }) => (
            <button
              key={action}
              type="button"
              title={t(`workflows.control.${action}Title`)}
              aria-label={t(`workflows.control.${word}AriaLabel`)}
              disabled={pending !== null}
              onClick={({ currentTarget }) => {
                // Has to come before control: once the action is pending this button is disabled,
                // and the keyboard focus would be lost with it.
                leaveFocusToPanel(currentTarget)
                // Not awaited, as the outcome comes back through pending and feedback.
                void control(action)
              }}
            >
              {pending === action ? <LoaderCircle className="spinning" /> : <Icon />}
              {t(`workflows.control.${word}ButtonLabel`)}
            </button>
          ))}
          <IconButton title={t('workflows.detail.refreshAriaLabel')} onClick={onRefresh}>
            <RefreshCw />
          </IconButton>
        </div>
      </div>
      {(pauseReason || resetHint) && (
        <p className="notice warning small">
          {pauseReason ?? t('workflows.control.pausedFallback')}
          {resetHint && ` · ${resetHint}`}
        </p>
      )}
      {feedback && (
        <p role="status" className={`notice small ${feedback.tone}`}>
          {feedback.text}
        </p>
      )}
      <RunFigures run={run} />
    </>
  )
}

function RunFigures({ run }: { run: WorkflowRun }) {
  const { t } = useTranslation()
  const { done, total } = agentCounts(run)
  // Cost and time share one place, and the time appears only when there is no cost: 83000 ms then
  // reads "1m 23s". A figure that comes out empty is drawn as a dash, while the agents always give
  // a text, if only "0/0".
  const figures = [
    ['statAgents', `${done}/${total}`],
    ['statTokens', formatTokens(run.tokenUsage?.total)],
    ['statCostTime', formatCost(run.tokenUsage?.cost) || formatDuration(run.durationMs)],
  ] as const
  return (
    <dl className="workflow-figures">
      {figures.map(([name, figure]) => (
        <div key={name}>
          <dt className="workflow-caption">{t(`workflows.detail.${name}`)}</dt>
          <dd className="truncate">{figure || '—'}</dd>
        </div>
      ))}
    </dl>
  )
}
