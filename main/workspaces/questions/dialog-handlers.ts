import type { Broadcast } from '../../../shared/bridge/contract'
import type { PendingPromptCounts } from '../../../shared/types/agent'
import { check, isString } from '../../base/arguments'
import { handle } from '../../base/handle'
import type { WorkspaceManager } from '../workspace-manager'
import {
  createVellEventRouter,
  type DialogAnswer,
  statusChangeEvent,
  type VellEventRouter,
} from './event-router'

export function createExtensionUiRouter({
  workspaceManager,
  broadcast,
  onPendingCounts,
  countQuestions,
}: {
  workspaceManager: WorkspaceManager
  broadcast: Broadcast
  onPendingCounts?: (counts: PendingPromptCounts) => void
  countQuestions?: () => PendingPromptCounts
}): VellEventRouter {
  return createVellEventRouter({
    getActiveManager: () => workspaceManager.getActiveVellManager(),
    workspaceIdFor: (manager) => workspaceManager.workspaceIdFor(manager),
    broadcastEvent: (event) => broadcast('event:vell', event),
    broadcastPendingCounts: (counts) => {
      onPendingCounts?.(counts)
      broadcast('event:pending-prompts', counts)
    },
    countQuestions,
    now: Date.now,
  })
}

/** Lets the page answer the agents' dialogs, and every agent be heard. */
export function wireExtensionUiIpc({
  router,
  workspaceManager,
  broadcast,
}: {
  router: VellEventRouter
  workspaceManager: WorkspaceManager
  broadcast: Broadcast
}): void {
  const respond = (id: unknown, answer: DialogAnswer) => {
    check(isString(id), 'id must be a string')
    router.respond(id, answer)
  }
  handle('ui:select-response', (id, value) => respond(id, { value }))
  handle('ui:input-response', (id, value) => respond(id, { value }))
  handle('ui:editor-response', (id, value) => respond(id, { value }))
  handle('ui:confirm-response', (id, confirmed) => respond(id, { confirmed: Boolean(confirmed) }))
  handle('ui:pending-flush', (workspaceId) => {
    check(isString(workspaceId), 'workspaceId must be a string')
    router.flush(workspaceId)
  })
  handle('ui:pending-get', () => router.getPendingCounts())

  workspaceManager.onVellManager((manager) => router.attachManager(manager))
  workspaceManager.onActiveWorkspaceChanged(() => {
    const manager = workspaceManager.getActiveVellManager()
    if (manager) broadcast('event:vell', statusChangeEvent(manager))
    router.pushCounts()
  })
}
