import { Circle, CircleAlert, CircleCheck, CircleX, LoaderCircle, Play } from 'lucide-react'
import { useRef, useState } from 'react'
import type { WorkflowRun } from '../../../shared/types/workflows'
import { canResumeRun } from '../../../shared/workflows/run-rules'
import { useTranslation } from '../../i18n'
import { runKey } from '../../model/workflows/runs'
import { useAppStore } from '../../store'
import { controlFailureText } from '../workflows/use-run-control'
import { recentRuns } from './overview'
import { EmptyState, SectionHeading } from './section'

/** One resume at a time, with the words for why the last one failed. */
function useResume() {
  const { t } = useTranslation()
  const [busyKey, setBusyKey] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const isBusy = useRef(false)

  async function resume(run: WorkflowRun): Promise<void> {
    if (isBusy.current) return
    const { workspaceId, runId, workflowName: workflow } = run
    isBusy.current = true
    setBusyKey(runKey(run))
    setError(null)
    try {
      const answer = await window.vellDesktop.workflows.control(workspaceId, runId, 'resume')
      if (answer.ok) await useAppStore.getState().refreshWorkflowRuns()
      else {
        const reason = controlFailureText(run, 'resume', answer.reason, t)
        setError(t('missionControl.resumeFailed', { workflow, reason }))
      }
    } catch {
      setError(t('missionControl.resumeFailedGeneric', { workflow }))
    } finally {
      isBusy.current = false
      setBusyKey(null)
    }
  }
  return { busyKey, error, resume }
}

export function WorkflowActivity() {
  const { t } = useTranslation()
  const runs = useAppStore((state) => state.workflowRuns)
  const openRuns = useAppStore((state) => state.openWorkflowRunsForWorkspace)
  const { busyKey, error, resume } = useResume()
  return (
    <>
      <SectionHeading title={t('missionControl.workflowActivity')} count={runs.length}>
        <button type="button" className="link small" onClick={() => openRuns(null)}>
          {t('missionControl.openAllWorkflows')}
        </button>
      </SectionHeading>
      {runs.length === 0 ? (
        <EmptyState>{t('missionControl.noWorkflowRuns')}</EmptyState>
      ) : (
        <>
          {error && (
            <p role="status" className="notice error">
              {error}
            </p>
          )}
          <ul className="mission-runs" aria-label={t('missionControl.workflowActivity')}>
            {recentRuns(runs).map((run) => (
              <WorkflowRow
                key={runKey(run)}
                run={run}
                onOpen={() => openRuns(run.workspaceId)}
                onResume={() => void resume(run)}
                resumeBusy={busyKey === runKey(run)}
              />
            ))}
          </ul>
        </>
      )}
    </>
  )
}

const MARKS = {
  pending: { Icon: LoaderCircle, className: 'mission-going spinning' },
  running: { Icon: LoaderCircle, className: 'mission-going spinning' },
  paused: { Icon: CircleAlert, className: 'warning' },
  completed: { Icon: CircleCheck, className: 'success' },
  failed: { Icon: CircleX, className: 'error' },
  aborted: { Icon: CircleX, className: 'error' },
  unknown: { Icon: Circle, className: '' },
}

function WorkflowRow({
  run: { status, workflowName, workspaceName, currentPhase },
  onOpen,
  onResume,
  resumeBusy,
}: {
  run: WorkflowRun
  onOpen: () => void
  onResume: () => void
  resumeBusy: boolean
}) {
  const { t } = useTranslation()
  const { Icon, className } = MARKS[status]
  const statusText = t(`missionControl.workflowStatus.${status}`)
  const isPaused = status === 'paused'
  const opener = useRef<HTMLButtonElement>(null)
  function resume(): void {
    // Its own press disables the button, and then removes it.
    opener.current?.focus()
    onResume()
  }
  return (
    <li className="card mission-run">
      <button ref={opener} type="button" className="quiet" onClick={onOpen}>
        <Icon className={className} />
        <span className="mission-lines">
          <strong className="truncate">{workflowName}</strong>
          <span className="truncate small muted">
            {workspaceName} · {currentPhase ?? statusText}
          </span>
        </span>
        <span className="small muted">{statusText}</span>
      </button>
      {canResumeRun(status) && (
        <button
          type="button"
          title={t(
            isPaused ? 'missionControl.proceedWithWorkflow' : 'missionControl.retryWithWorkflow',
          )}
          disabled={resumeBusy}
          onClick={resume}
        >
          {resumeBusy ? <LoaderCircle className="spinning" /> : <Play />}
          {t(isPaused ? 'missionControl.proceed' : 'common.retry')}
        </button>
      )}
    </li>
  )
}
