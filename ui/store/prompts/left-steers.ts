import type { ChatMessage } from '../../model/messages/types'
import { draftOfPrompt, imagesOf } from '../../model/prompts/compose-prompt'
import { isSamePrompt } from '../../model/sessions/fork-points'
import type { AppStore, GetStore } from '../store'
import { shownWorkspaceId } from './composer'
import { consumeLocalEcho, renewLocalEchoes } from './local-echoes'

/** What waited in each session's turn to be read, as its agent told last while it was shown. */
const waiting = new Map<string, ChatMessage[]>()

/** Nobody read it: its words and images go back into the composer. */
export function returnSteer(get: GetStore, workspaceId: string, steer: ChatMessage): void {
  const prompt = { message: steer.content, options: imagesOf(steer) }
  get().returnToComposer(workspaceId, draftOfPrompt(prompt))
}

export function noteWaitingSteers(state: AppStore): void {
  const { messages, pendingSteering, activeSessionRuntimeId: runtimeId } = state
  if (runtimeId === null) return
  // The chat may not have its messages yet.
  const known = new Set([...(waiting.get(runtimeId) ?? []), ...messages])
  const steers = [...known].filter(
    ({ role, content }) => role === 'user' && pendingSteering.includes(content),
  )
  waiting.set(runtimeId, steers.slice(-pendingSteering.length))
}

/**
 * When a session is shown again, `history` being what its agent has read: gives what still waits in
 * the turn. An agent at rest has dropped it, so that it goes back into the composer.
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
