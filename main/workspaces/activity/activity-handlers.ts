import type { Broadcast } from '../../../shared/bridge/contract'
import { RETRY_PATIENCE_MS } from '../../agent/rpc/owed-answers'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import { handle } from '../../base/handle'
import type { WorkspaceManager } from '../workspace-manager'
import {
  type ActivityNotice,
  type ActivityTarget,
  createWorkspaceActivityTracker,
  type WorkspaceActivityTracker,
} from './activity'
import { type WindowControls, WorkspaceNotifier } from './notifications'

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
  const notify = (notice: ActivityNotice) => {
    notifier.notify(notice).catch((error: unknown) => {
      appLog.warn('notifications', 'Failed to show desktop notification', error)
    })
  }
  /** By runtime: notices of failures that its agent may yet make good by trying again. */
  const heldBack = new Map<string | undefined, NodeJS.Timeout>()
  const tracker = createWorkspaceActivityTracker({
    getActiveWorkspaceId,
    now: Date.now,
    onChange: (map) => broadcast('event:workspace-activity', map),
    onNotify: (notice) => {
      if (notice.kind !== 'failed') {
        notify(notice)
        return
      }
      clearTimeout(heldBack.get(notice.runtimeId))
      heldBack.set(notice.runtimeId, setTimeout(notify, RETRY_PATIENCE_MS, notice).unref())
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
    const endTurn = whenOwned((id, target) =>
      tracker.handleAgentEnd(id, target, manager.hasFailedAnswer ? 'failed' : 'completed'),
    )
    manager.on('agent_end', endTurn)
    // The agent tries a failed answer again by itself, and the turn goes on.
    manager.on(
      'auto_retry_start',
      whenOwned((id, target) => {
        clearTimeout(heldBack.get(target.runtimeId))
        tracker.handleAgentStart(id, target)
      }),
    )
    manager.on('auto_retry_end', ({ success }) => {
      if (success !== true) endTurn()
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
