import type { ChatMessage } from '../../model/messages/types'
import { whileShown } from '../shown/questions'
import type { AppStore, GetStore, SetStore } from '../store'
import { shownWorkspaceId } from './composer'
import { noteWaitingSteers, returnSteer } from './left-steers'
import { consumeLocalEcho, renewLocalEchoes } from './local-echoes'

/** Steering messages that were sent but that the agent has not acknowledged yet. */
const unanswered: string[] = []

export async function whileSteering<Reply>(text: string, reply: Promise<Reply>): Promise<Reply> {
  unanswered.push(text)
  try {
    return await reply
  } finally {
    unanswered.splice(unanswered.indexOf(text), 1)
  }
}

const steerIn = (messages: ChatMessage[], text: unknown) =>
  messages.findLast(({ role, content }) => role === 'user' && content === text)

/** The chat's messages that the agent has read; the others are not in the session file. */
export function readMessages({ messages, pendingSteering }: AppStore): ChatMessage[] {
  let read = messages.filter(({ isUnread }) => !isUnread)
  for (const text of pendingSteering) {
    const unread = steerIn(read, text)
    read = read.filter((message) => message !== unread)
  }
  return read
}

/**
 * Call before a turn is cut short (stop, fork, agent exit), and call the returned function
 * afterwards. It moves the steering messages that were dropped unread from the chat back into the
 * composer.
 */
export function watchStoppedSteers(set: SetStore, get: GetStore): () => void {
  const isShown = whileShown(get)
  const workspaceId = shownWorkspaceId(get())
  const { messages, pendingSteering } = get()
  const waiting = [...pendingSteering, ...unanswered]
  renewLocalEchoes(waiting)
  return () => {
    let candidates = messages
    for (const text of waiting) {
      if (typeof text !== 'string' || (isShown() && get().pendingSteering.includes(text))) continue
      const message = steerIn(candidates, text)
      // No echo is outstanding for a message that the agent has read.
      if (!message || !consumeLocalEcho(text)) continue
      const without = (list: ChatMessage[]) => list.filter(({ id }) => id !== message.id)
      candidates = without(candidates)
      set((state) => ({ messages: without(state.messages) }))
      returnSteer(get, workspaceId, message)
    }
    if (isShown()) noteWaitingSteers(get())
  }
}
