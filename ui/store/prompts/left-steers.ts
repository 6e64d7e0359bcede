import type { ChatMessage } from '../../model/messages/types'
import { draftOfPrompt, imagesOf } from '../../model/prompts/compose-prompt'
import { isSamePrompt } from '../../model/sessions/fork-points'
import type { AppStore, GetStore } from '../store'
import { shownWorkspaceId } from './composer'
import { consumeLocalEcho, renewLocalEchoes } from './local-echoes'

/** By runtime: the steering messages that its agent had not read when the user left the session. */
const waiting = new Map<string, ChatMessage[]>()

/** Puts the text and images of an unread steering message back into the composer. */
export function returnSteer(get: GetStore, workspaceId: string, steer: ChatMessage): void {
  const prompt = { message: steer.content, options: imagesOf(steer) }
  get().returnToComposer(workspaceId, draftOfPrompt(prompt))
}

export function noteWaitingSteers(state: AppStore): void {
  const { messages, pendingSteering, activeSessionRuntimeId: runtimeId } = state
  if (runtimeId === null) return
  // Keep the ones known from before: the chat's history may still be loading.
  const known = new Set([...(waiting.get(runtimeId) ?? []), ...messages])
  const steers = [...known].filter(
    ({ role, content }) => role === 'user' && pendingSteering.includes(content),
  )
  waiting.set(runtimeId, steers.slice(-pendingSteering.length))
}

/**
 * Called when a session is shown again. Returns the steering messages that are not in `history` and
 * still wait in the running turn. If the agent is idle it has dropped them, and they go back into
 * the composer.
 */
export function rejoinSteers(get: GetStore, history: ChatMessage[]): ChatMessage[] {
  const { messages, isStreaming, activeSessionRuntimeId: runtimeId } = get()
  if (runtimeId === null) return []
  const unread = (waiting.get(runtimeId) ?? []).filter(
    (steer) =>
      !messages.some(({ id }) => id === steer.id) &&
      !history.some(
        ({ role, content, timestamp }) =>
          role === 'user' && timestamp >= steer.timestamp && isSamePrompt(steer.content, content),
      ),
  )
  if (isStreaming) return unread
  waiting.delete(runtimeId)
  renewLocalEchoes(unread.map(({ content }) => content))
  for (const steer of unread.filter(({ content }) => consumeLocalEcho(content))) {
    returnSteer(get, shownWorkspaceId(get()), steer)
  }
  return []
}
