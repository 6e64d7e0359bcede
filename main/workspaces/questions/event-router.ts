import type {
  AgentEvent,
  ExtensionUiResponse,
  PendingPromptCounts,
  StatusChangeEvent,
} from '../../../shared/types/agent'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { DialogQueue, type HeldDialog, isBlockingDialog } from './dialog-queue'

export type DialogAnswer = Pick<ExtensionUiResponse, 'value' | 'confirmed'>

export interface EventRouterDeps {
  getActiveManager(): VellRpcManager | null
  workspaceIdFor(manager: VellRpcManager): string | null
  broadcastEvent(event: AgentEvent | StatusChangeEvent): void
  broadcastPendingCounts(counts: PendingPromptCounts): void
  /** What agents ask in another way than by a dialog, by workspace. */
  countQuestions?(): PendingPromptCounts
  now(): number
}

export type VellEventRouter = ReturnType<typeof createVellEventRouter>

export const statusChangeEvent = (manager: VellRpcManager): StatusChangeEvent => ({
  type: 'status_change',
  ...manager.getStatus(),
})

/** Brings to the page what the agent in front of the user says, and to each agent its answers. */
export function createVellEventRouter(deps: EventRouterDeps) {
  const dialogs = new DialogQueue<VellRpcManager>(deps.now)
  const attached = new WeakSet<VellRpcManager>()
  /** The status lines of each agent's extensions, by their key. */
  const statusLines = new WeakMap<VellRpcManager, Map<unknown, AgentEvent>>()

  const isActive = (manager: VellRpcManager) => manager === deps.getActiveManager()

  function getPendingCounts(): PendingPromptCounts {
    const counts = deps.countQuestions?.() ?? {}
    for (const [manager, count] of dialogs.counts()) {
      const workspaceId = deps.workspaceIdFor(manager)
      if (workspaceId !== null) counts[workspaceId] = (counts[workspaceId] ?? 0) + count
    }
    return counts
  }

  const pushCounts = () => deps.broadcastPendingCounts(getPendingCounts())

  const pushDialog = ({ event, key }: HeldDialog) =>
    deps.broadcastEvent(event.id === key ? event : { ...event, id: key })

  /** The page may hold what the user has begun to answer. */
  function takeBack({ key: targetId }: HeldDialog): void {
    const cancel = { type: 'extension_ui_request', id: `${targetId}-gone`, method: 'cancel' }
    deps.broadcastEvent({ ...cancel, targetId })
  }

  function show(manager: VellRpcManager, dialog: HeldDialog): void {
    dialogs.show(manager, dialog)
    pushDialog(dialog)
  }

  /** Answers whether anything was shown or found expired. */
  function showNext(manager: VellRpcManager): boolean {
    if (!isActive(manager) || dialogs.shown(manager)) return false
    const hadExpired = dialogs.dropExpired(manager)
    const next = dialogs.oldestWaiting(manager)
    if (next) show(manager, next)
    return hadExpired || next !== undefined
  }

  function handleEvent(manager: VellRpcManager, event: AgentEvent): void {
    if (isBlockingDialog(event)) {
      const dialog = dialogs.add(manager, event)
      if (isActive(manager) && !dialogs.shown(manager)) show(manager, dialog)
      pushCounts()
      return
    }
    if (event.type === 'extension_ui_request' && event.method === 'setStatus') {
      const lines = statusLines.get(manager) ?? new Map()
      statusLines.set(manager, lines.set(event.statusKey, event))
    }
    const isCancel = event.type === 'extension_ui_request' && event.method === 'cancel'
    const withdrawn = isCancel ? dialogs.withdraw(manager, event.targetId) : null
    if (withdrawn || isActive(manager)) {
      deps.broadcastEvent(withdrawn ? { ...event, targetId: withdrawn.key } : event)
    }
    if (!withdrawn) return
    showNext(manager)
    pushCounts()
  }

  function pushStatus(manager: VellRpcManager): void {
    if (isActive(manager)) deps.broadcastEvent(statusChangeEvent(manager))
  }

  /** The process that asked is gone, or about to be replaced. Its tab may be closed by then, the dialog not yet. */
  function evict(manager: VellRpcManager): void {
    statusLines.delete(manager)
    const shown = dialogs.shown(manager)
    if (shown) takeBack(shown)
    if (dialogs.dropAll(manager)) pushCounts()
  }

  return {
    attachManager(manager: VellRpcManager): void {
      if (attached.has(manager)) return
      attached.add(manager)
      manager.on('event', (event) => handleEvent(manager, event))
      manager.on('status-change', (status) => {
        pushStatus(manager)
        if (status !== 'running') evict(manager)
      })
      manager.on('startup-phase', () => pushStatus(manager))
      manager.on('exit', () => evict(manager))
      manager.on('tries-again', () => evict(manager))
    },

    /** An answer to a dialog that is shown no longer reaches nobody. */
    respond(id: string, response: DialogAnswer): void {
      const taken = dialogs.takeShown(id)
      if (taken) {
        // Its agent went on without one. What was written stays with the user.
        if (dialogs.isExpired(taken.dialog)) takeBack(taken.dialog)
        taken.agent.sendExtensionUiResponse(taken.dialog.event.id, response)
        showNext(taken.agent)
      }
      pushCounts()
    },

    /** Shows again, or for the first time, what the agent now in front of the user waits for. */
    flush(workspaceId: string): void {
      const manager = deps.getActiveManager()
      if (!manager || deps.workspaceIdFor(manager) !== workspaceId) return
      for (const line of statusLines.get(manager)?.values() ?? []) deps.broadcastEvent(line)
      const shown = dialogs.shown(manager)
      if (shown && !dialogs.isExpired(shown)) {
        pushDialog(shown)
        return
      }
      if (shown) {
        takeBack(shown)
        dialogs.dropShown(manager)
      }
      const changed = showNext(manager)
      if (shown || changed) pushCounts()
    },

    getPendingCounts,

    pushCounts,
  }
}
