import { readBridgeError } from '../../../shared/bridge/coded-error'
import { splitAttachedFiles } from '../../../shared/prompts/attached-files'
import { buildPlanningPrompt } from '../../../shared/prompts/planning-prompt'
import {
  promptRanWithoutAgent,
  promptRefusal,
  reportsNoAgentRun,
  reportsPromptOutcome,
} from '../../../shared/prompts/prompt-outcome'
import { expectSuccess, formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { generateId } from '../../ids'
import { withoutApprovedPlan } from '../../model/council'
import type { ChatMessage } from '../../model/messages/types'
import { type ComposedPrompt, draftOfPrompt } from '../../model/prompts/compose-prompt'
import { sessionIdOfFile } from '../../model/sessions/session-id'
import { addFailure } from '../chat/messages'
import { completeTurn } from '../chat/turn'
import { shownSession } from '../shown/identity'
import { isActiveSessionListed, scheduleSessionListRefresh } from '../shown/list'
import { idleTurnState } from '../shown/live-turn'
import { isBetweenSessions } from '../shown/navigation'
import { canPromptGoOut, whileShown } from '../shown/questions'
import type { AppStore, GetStore, SetStore } from '../store'
import { forgetPrompt, notePromptAccepted, notePromptSent } from './agent-runs'
import { shownWorkspaceId } from './composer'
import { consumeLocalEcho, recordLocalEcho } from './local-echoes'
import { releaseSendQueue, settleSendQueue } from './queued'
import { refusalText } from './refusal'
import { whileSteering } from './stopped-steers'

/**
 * Sends a prompt to the shown session, starting its agent when needed. Returns false when it was
 * not sent (no agent, or the user switched session meanwhile); the caller must then keep it. Errors
 * from the agent itself are shown in the chat.
 */
export async function deliverPrompt(
  set: SetStore,
  get: GetStore,
  prompt: ComposedPrompt,
): Promise<boolean> {
  const command = prompt.message.trim().toLowerCase()
  const isPanelCommand = command === '/workflow' || command === '/workflows'
  // One that waited in the queue must not cover the view that the user has gone on to.
  const showsRun = command.startsWith('/workflows run ') && get().currentView === 'chat'
  if (isPanelCommand || showsRun) get().setWorkflowPanelOpen(true)
  if (isPanelCommand) return true

  if (!canPromptGoOut()) return false
  // A failed switch leaves an empty chat, while main still holds the session that was left.
  if (isBetweenSessions()) await get().createNewSession()
  const isTarget = whileShown(get)
  if (get().vellStatus !== 'running') await get().startVell()
  if (!isTarget() || isBetweenSessions() || get().vellStatus !== 'running') return false

  void addTypedTags(get(), prompt.message)
  const { isStreaming, addMessage } = get()
  // An aborted turn may never have sent its end event, so close it here.
  if (!isStreaming) completeTurn(set, get)
  const id = generateId()
  addMessage({
    id,
    role: 'user',
    content: prompt.message,
    timestamp: Date.now(),
    ...(prompt.options?.attachments && { attachments: prompt.options.attachments }),
  })
  if (isStreaming) {
    await steer(get, prompt, isTarget)
  } else {
    releaseSendQueue(set, get)
    const { streamingContent, streamingThinking, streamingToolCalls } = idleTurnState()
    set({ isStreaming: true, streamingContent, streamingThinking, streamingToolCalls })
    if (!isActiveSessionListed(get())) scheduleSessionListRefresh(get)
    if (!(await startTurn(set, get, prompt, isTarget))) {
      set(({ messages }) => ({
        isStreaming: false,
        messages: messages.filter((message) => message.id !== id),
      }))
      return deliverPrompt(set, get, prompt)
    }
  }
  return true
}

async function addTypedTags(state: AppStore, message: string): Promise<void> {
  const { file } = shownSession(state)
  if (!file) return
  // Only typed text counts: a "#word" inside an attached file or a council's plan is not a tag.
  const typed = withoutApprovedPlan(splitAttachedFiles(message).text)
  for (const [, tag] of typed.matchAll(/#([a-z0-9_-]+)/gi)) {
    await state.addSessionTag(sessionIdOfFile(file), tag!.toLowerCase())
  }
}

async function steer(
  get: GetStore,
  prompt: ComposedPrompt,
  isTarget: () => boolean,
): Promise<void> {
  const workspaceId = shownWorkspaceId(get())
  recordLocalEcho(prompt.message)
  try {
    const { steer: steerTurn } = window.vellDesktop.commands
    const reply = steerTurn(prompt.message, prompt.options?.images)
    expectSuccess(await whileSteering(prompt.message, reply))
  } catch (error) {
    consumeLocalEcho(prompt.message)
    reportFailure(get, prompt, workspaceId, isTarget, formatIpcError(error))
  }
}

/** Returns false when main was restarting the agent and the prompt was not delivered. */
async function startTurn(
  set: SetStore,
  get: GetStore,
  prompt: ComposedPrompt,
  isTarget: () => boolean,
): Promise<boolean> {
  const { settings, vellEngine } = get()
  const workspaceId = shownWorkspaceId(get())
  const isPlanning = settings?.permissionMode === 'plan-readonly'
  const text = isPlanning ? buildPlanningPrompt(prompt.message) : prompt.message
  const images = prompt.options?.images
  recordLocalEcho(text)
  const fate = notePromptSent(() => get().returnToComposer(workspaceId, draftOfPrompt(prompt)))
  try {
    const reply = await window.vellDesktop.commands.prompt(text, images && { images })
    const refusal = promptRefusal(reply)
    if (refusal) consumeLocalEcho(text)
    if (!isTarget()) {
      if (refusal) get().returnToComposer(workspaceId, draftOfPrompt(prompt))
    } else if (fate.isSettled()) {
      return true
    } else if (refusal) {
      endTurnWithoutAgent(set, get, refusal.reason)
    } else if (promptRanWithoutAgent(reply)) {
      endTurnWithoutAgent(set, get)
    } else if (!fate.hasRun()) {
      notePromptAccepted()
      if (reportsPromptOutcome(vellEngine)) return true
      // The prompt was delivered, so ignore a failure here: an agent's exit is reported by its
      // status.
      const state = await window.vellDesktop.session.getState().catch(() => null)
      const isOpen = isTarget() && !fate.isSettled() && !fate.hasRun()
      if (isOpen && reportsNoAgentRun(state)) endTurnWithoutAgent(set, get)
    }
  } catch (error) {
    consumeLocalEcho(text)
    const wasRestarting = readBridgeError(error).code === 'AGENT_NOT_RUNNING'
    if (isTarget() && wasRestarting && get().vellStatus !== 'running') return false
    reportFailure(get, prompt, workspaceId, isTarget, formatIpcError(error))
    if (isTarget()) {
      set({ isStreaming: false })
      if (!fate.isSettled()) forgetPrompt({ isUnread: !fate.hasRun() })
    }
  }
  return true
}

/** Shows the error in the prompt's chat; if the user has left that, restores the draft instead. */
function reportFailure(
  get: GetStore,
  prompt: ComposedPrompt,
  workspaceId: string,
  isTarget: () => boolean,
  detail: string,
): void {
  if (isTarget()) addFailure(get, t('store.messages.error', { detail }))
  else get().returnToComposer(workspaceId, draftOfPrompt(prompt))
}

/** Closes a turn that the agent never ran: it refused the prompt, or a command answered it. */
export function endTurnWithoutAgent(set: SetStore, get: GetStore, refusal?: string): void {
  if (refusal !== undefined && get().isStreaming) addFailure(get, refusalText(refusal))
  forgetPrompt({ isUnread: refusal !== undefined })
  set(({ messages }) => ({
    ...idleTurnState(),
    ...(refusal !== undefined && { messages: withLatestUnread(messages) }),
  }))
  void get().refreshSessionState()
  settleSendQueue(set, get, refusal !== undefined)
}

function withLatestUnread(messages: ChatMessage[]): ChatMessage[] {
  const latest = messages.findLastIndex(({ role }) => role === 'user')
  return latest < 0 ? messages : messages.with(latest, { ...messages[latest]!, isUnread: true })
}
