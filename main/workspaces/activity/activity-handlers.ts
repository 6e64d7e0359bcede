import { setTimeout as sleep } from 'node:timers/promises'
import { isBusy } from '../../../shared/agent/activity'
import type { Broadcast } from '../../../shared/bridge/contract'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import { handle } from '../../base/handle'
import type { WorkspaceManager } from '../workspace-manager'
import {
  type ActivityNotice,
  type ActivityTarget,
  createWorkspaceActivityTracker,
  type TurnOutcome,
  type WorkspaceActivityTracker,
} from './activity'
import { type WindowControls, WorkspaceNotifier } from './notifications'

/** Only after a failed answer does an agent say that it tries again. */
const RETRY_PATIENCE_MS = 500

interface ActivityContext {
  workspaceManager: WorkspaceManager
  broadcast: Broadcast
}

/** Follows every agent for the page's marks and the desktop notifications. */
export function wireWorkspaceActivity(
  { workspaceManager, broadcast }: ActivityContext,
  windowControls: WindowControls,
  iconPath: string,
): WorkspaceActivityTracker {
  const getActiveWorkspaceId = () => workspaceManager.getActiveWorkspaceId()
  const notifier = new WorkspaceNotifier({
    windowControls,
    iconPath,
    getActiveWorkspaceId,
    workspaceName: (workspaceId) => workspaceManager.getWorkspace(workspaceId)?.name,
    pushActivation: (intent) => broadcast('event:activate-workspace', intent),
  })
  const notify = async (notice: ActivityNotice) => {
    if (notice.kind === 'failed') {
      await sleep(RETRY_PATIENCE_MS, undefined, { ref: false })
      const runtime = workspaceManager.getSessionRuntime(notice.runtimeId ?? null)
      if (runtime && isBusy(runtime)) return
    }
    await notifier.notify(notice)
  }
  const tracker = createWorkspaceActivityTracker({
    getActiveWorkspaceId,
    now: Date.now,
    onChange: (map) => broadcast('event:workspace-activity', map),
    onNotify: (notice) => {
      notify(notice).catch((error: unknown) => {
        appLog.warn('notifications', 'Failed to show desktop notification', error)
      })
    },
    onAnswered: (workspaceId) => notifier.withdrawQuestion(workspaceId),
  })

  const targetOf = (manager: VellRpcManager): ActivityTarget => {
    const sessionPath = workspaceManager.sessionPathFor(manager)
    const runtimeId = workspaceManager.runtimeIdFor(manager)
    return { ...(sessionPath && { sessionPath }), ...(runtimeId && { runtimeId }) }
  }
  workspaceManager.onVellManager((manager) => {
    const whenOwned = (react: (workspaceId: string, target: ActivityTarget) => void) => () => {
      const workspaceId = workspaceManager.workspaceIdFor(manager)
      if (workspaceId !== null) react(workspaceId, targetOf(manager))
    }
    manager.on('agent_start', whenOwned(tracker.handleAgentStart))
    const endsAs = (outcome: TurnOutcome) =>
      whenOwned((id, target) => tracker.handleAgentEnd(id, target, outcome))
    manager.on('agent_end', () => endsAs(manager.hasFailedAnswer ? 'failed' : 'completed')())
    // The agent tries a failed answer again by itself, and the turn goes on.
    manager.on('auto_retry_start', whenOwned(tracker.handleAgentStart))
    manager.on('auto_retry_end', ({ success }) => {
      if (success !== true) endsAs('failed')()
    })
    manager.on('status-change', (status) =>
      whenOwned((id, target) => tracker.handleStatusChange(id, status, target))(),
    )
    manager.on('exit', whenOwned(tracker.handleProcessExit))
  })
  workspaceManager.onSessionRuntime(({ runtimeId, closed }) => {
    if (closed) tracker.handleRuntimeClosed(runtimeId)
  })
  workspaceManager.onActiveWorkspaceChanged((workspaceId) => {
    if (workspaceId !== null) tracker.handleWorkspaceSeen(workspaceId)
  })
  workspaceManager.onWorkspaceRemoved(tracker.handleWorkspaceRemoved)

  handle('workspace:activity', () => tracker.getMap())
  handle('workspace:take-pending-activation', () => notifier.takePendingActivation())
  return tracker
}
