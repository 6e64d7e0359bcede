/*
 * Sends a stop or resume request for a run, and turns the answer into a short message. Each
 * outcome, including a failed call, becomes one feedback object with a tone, and that tone sets
 * how long the message stays and what follows. Success leads to a delayed refresh, while an error
 * that comes after the hook has unmounted goes to the app's notifications.
 */
import { useEffect, useRef, useState } from 'react'
import type {
  WorkflowAction,
  WorkflowControlFailure,
  WorkflowRun,
} from '../../../shared/types/workflows'
import { type TextKey, type Translate, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import { getSessionTitle } from '../sessions/labels'

const FEEDBACK_MS = { success: 4000, error: 6000 }
/** The extension answers first, and writes the run's file afterwards. */
const REFRESH_DELAY_MS = 1200

interface Feedback {
  tone: keyof typeof FEEDBACK_MS
  text: string
}

/**
 * Picks the translation key for a refusal. The action matters for one reason only, where a
 * forbidden stop and a forbidden resume read differently.
 */
function controlFailureKey(action: WorkflowAction, reason: WorkflowControlFailure): TextKey {
  switch (reason) {
    case 'no-vell':
    case 'vell-not-running':
      return 'workflows.control.notRunning'
    case 'session-closed':
      return 'workflows.control.sessionClosed'
    case 'workspace-untrusted':
      return 'workflows.control.untrusted'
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

export function controlFailureText(
  { sessionId = '' }: WorkflowRun,
  action: WorkflowAction,
  reason: WorkflowControlFailure,
  t: Translate,
): string {
  // Reads the store once instead of subscribing, so this also works outside rendering, as in the
  // code after an await.
  const state = useAppStore.getState()
  const session = state.sessionList.find(({ vellSessionId }) => vellSessionId === sessionId)
  return t(controlFailureKey(action, reason), {
    agent: selectAgentLabel(state),
    session: getSessionTitle(session?.name, sessionId, session?.preview),
  })
}

async function ask(run: WorkflowRun, action: WorkflowAction, t: Translate): Promise<Feedback> {
  try {
    const answer = await window.vellDesktop.workflows.control(run.workspaceId, run.runId, action)
    return answer.ok
      ? { tone: 'success', text: t(`workflows.control.${action}Requested`) }
      : { tone: 'error', text: controlFailureText(run, action, answer.reason, t) }
  } catch {
    // The call itself failed, so there is no reason to translate.
    return { tone: 'error', text: t('workflows.control.unreachable') }
  }
}

/** Stops or resumes a run, one at a time, and tells for a few seconds how that went. */
export function useRunControl(run: WorkflowRun, refresh: () => void) {
  const { t } = useTranslation()
  const [pending, setPending] = useState<WorkflowAction | null>(null)
  const [feedback, setFeedback] = useState<Feedback | null>(null)
  // A ref, because control may resume after unmounting, where state captured by its closure would
  // be out of date.
  const isShown = useRef(false)

  useEffect(() => {
    // Set here and not just as the initial value, since Strict Mode runs the cleanup once and then
    // the effect again.
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])

  useEffect(() => {
    if (!feedback) return
    const timer = setTimeout(() => setFeedback(null), FEEDBACK_MS[feedback.tone])
    // Newer feedback gets its full time, as the timer of the one before is cleared.
    return () => clearTimeout(timer)
  }, [feedback])

  async function control(action: WorkflowAction): Promise<void> {
    if (pending) return
    setPending(action)
    setFeedback(null)
    const outcome = await ask(run, action, t)
    setPending(null)
    setFeedback(outcome)
    // This timer outlives the component, so refresh must bear a late call. The viewer's does: it
    // returns if that run is no longer open.
    if (outcome.tone === 'success') setTimeout(refresh, REFRESH_DELAY_MS)
    else if (!isShown.current) {
      // Nobody would see the feedback now, and the message needs the run's name because its
      // surroundings are gone.
      useAppStore.getState().notifyFailure(`${run.workflowName}: ${outcome.text}`)
    }
  }

  return { pending, feedback, control }
}
