import { useEffect, useRef, useState } from 'react'
import type {
  WorkflowAction,
  WorkflowControlFailure,
  WorkflowRun,
} from '../../../shared/types/workflows'
import { type TextKey, useTranslation } from '../../i18n'
import type { RunRef } from '../../model/workflows/runs'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'

const FEEDBACK_MS = { success: 4000, error: 6000 }
/** The extension answers first, and writes the run's file afterwards. */
const REFRESH_DELAY_MS = 1200

interface Feedback {
  tone: keyof typeof FEEDBACK_MS
  key: TextKey
}

function controlFailureKey(action: WorkflowAction, reason: WorkflowControlFailure): TextKey {
  switch (reason) {
    case 'no-vell':
    case 'vell-not-running':
      return 'workflows.control.notRunning'
    case 'extension-missing':
      return 'workflows.control.extensionMissing'
    case 'status-not-permitted':
      return `workflows.control.notPermitted${action === 'stop' ? 'Stop' : 'Resume'}`
    case 'timeout':
      return 'workflows.control.timeout'
    case 'dispatch-failed':
      return 'workflows.control.dispatchFailed'
    default:
      return 'workflows.control.unavailable'
  }
}

async function ask({ workspaceId, runId }: RunRef, action: WorkflowAction): Promise<Feedback> {
  try {
    const answer = await window.vellDesktop.workflows.control(workspaceId, runId, action)
    return answer.ok
      ? { tone: 'success', key: `workflows.control.${action}Requested` }
      : { tone: 'error', key: controlFailureKey(action, answer.reason) }
  } catch {
    return { tone: 'error', key: 'workflows.control.unreachable' }
  }
}

/** Stops or resumes a run, one at a time, and tells for a few seconds how that went. */
export function useRunControl(run: WorkflowRun, refresh: () => void) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const [pending, setPending] = useState<WorkflowAction | null>(null)
  const [feedback, setFeedback] = useState<Feedback | null>(null)
  const isShown = useRef(false)

  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])

  useEffect(() => {
    if (!feedback) return
    const timer = setTimeout(() => setFeedback(null), FEEDBACK_MS[feedback.tone])
    return () => clearTimeout(timer)
  }, [feedback])

  async function control(action: WorkflowAction): Promise<void> {
    if (pending) return
    setPending(action)
    setFeedback(null)
    const outcome = await ask(run, action)
    setPending(null)
    setFeedback(outcome)
    if (outcome.tone === 'success') setTimeout(refresh, REFRESH_DELAY_MS)
    else if (!isShown.current) {
      useAppStore.getState().notifyFailure(`${run.workflowName}: ${t(outcome.key, { agent })}`)
    }
  }

  return {
    pending,
    feedback: feedback && { tone: feedback.tone, text: t(feedback.key, { agent }) },
    control,
  }
}
