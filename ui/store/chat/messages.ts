import { generateId } from '../../ids'
import type { ChatMessage } from '../../model/messages/types'
import { idleTurnState, type LiveTurn } from '../shown/live-turn'
import type { GetStore, Slice } from '../store'

const MAX_PROMPT_HISTORY = 200

export interface ChatHint {
  /** Tells a repeated hint from the one before it. */
  id: number
  kind: 'noTeamTasks' | 'noProject'
}

export interface ChatSlice extends LiveTurn {
  messages: ChatMessage[]
  /** Prompts to recall in the composer, oldest first. */
  promptHistory: string[]
  /** Null leaves every thinking section as it is. */
  allThinkingExpanded: boolean | null
  chatHint: ChatHint | null
  /** Grows with every wish to see the chat's end. */
  chatScrollBottomNonce: number
  addMessage: (message: ChatMessage) => void
  recordPrompt: (text: string) => void
  toggleAllThinking: () => void
  requestChatScrollToBottom: () => void
  showChatHint: (kind: ChatHint['kind']) => void
  dismissChatHint: () => void
}

let hints = 0

export const createChatSlice: Slice<ChatSlice> = (set) => ({
  ...idleTurnState(),
  messages: [],
  promptHistory: [],
  allThinkingExpanded: null,
  chatHint: null,
  chatScrollBottomNonce: 0,
  addMessage: (message) => set(({ messages }) => ({ messages: [...messages, message] })),
  recordPrompt: (text) =>
    set(({ promptHistory }) => {
      const prompt = text.trim()
      return prompt === '' || prompt === promptHistory.at(-1)
        ? {}
        : { promptHistory: [...promptHistory, prompt].slice(-MAX_PROMPT_HISTORY) }
    }),
  toggleAllThinking: () =>
    set(({ allThinkingExpanded }) => ({ allThinkingExpanded: !allThinkingExpanded })),
  requestChatScrollToBottom: () =>
    set(({ chatScrollBottomNonce }) => ({ chatScrollBottomNonce: chatScrollBottomNonce + 1 })),
  showChatHint: (kind) => set({ chatHint: { id: ++hints, kind } }),
  dismissChatHint: () => set({ chatHint: null }),
})

/** Tells the user in the chat what happened. */
export function addNotice(
  get: GetStore,
  content: string,
  extra?: Pick<ChatMessage, 'isError' | 'historyTruncation'>,
): void {
  get().addMessage(notice(content, extra))
}

/** Tells the user what went wrong. */
export const addFailure = (get: GetStore, content: string): void =>
  addNotice(get, content, { isError: true })

export function notice(
  content: string,
  extra?: Pick<ChatMessage, 'isError' | 'historyTruncation'>,
): ChatMessage {
  return { id: generateId(), role: 'system', content, timestamp: Date.now(), ...extra }
}
