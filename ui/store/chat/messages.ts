import { generateId } from '../../ids'
import type { ChatMessage } from '../../model/messages/types'
import { forgetHistoryLoad } from '../shown/history-loads'
import type { GetStore, Slice } from '../store'
import { closeAllRunning } from './timeline'
import { forgetTurnFailure } from './turn-outcome'

const MAX_PROMPT_HISTORY = 200

/** A tool call of the running turn. */
export interface StreamingToolCall {
  name: string
  /** JSON text, possibly still arriving. */
  args: string
  isExecuting: boolean
  startedAt?: number
  result?: string
  isError?: boolean
  durationMs?: number
}

export type StreamingToolCalls = ReadonlyMap<string, StreamingToolCall>

export interface LiveTurn {
  isStreaming: boolean
  /** What the current assistant message has streamed so far. */
  streamingContent: string
  streamingThinking: string
  /** By tool call id, in the order they appeared. */
  streamingToolCalls: StreamingToolCalls
  pendingSteering: unknown[]
  pendingFollowUp: unknown[]
  /** The chat joined a turn already running; its history is loaded anew when the turn ends. */
  reattachedMidTurn: boolean
}

export interface ChatHint {
  /** Tells a repeated hint from the one before it. */
  id: number
  kind: 'noTeamTasks'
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
  /** Empties the chat of the session that is being left. */
  clearMessages: () => void
  recordPrompt: (text: string) => void
  toggleAllThinking: () => void
  requestChatScrollToBottom: () => void
  showChatHint: (kind: ChatHint['kind']) => void
  dismissChatHint: () => void
}

export function idleTurnState(): LiveTurn {
  return {
    isStreaming: false,
    streamingContent: '',
    streamingThinking: '',
    streamingToolCalls: new Map(),
    pendingSteering: [],
    pendingFollowUp: [],
    reattachedMidTurn: false,
  }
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
  clearMessages: () => {
    forgetHistoryLoad()
    forgetTurnFailure()
    set(({ timelineEvents }) => ({
      ...idleTurnState(),
      timelineEvents: closeAllRunning(timelineEvents, 'success'),
      messages: [],
      awaitedSessionFile: null,
      promptHistory: [],
      subagentTasks: [],
      subagentEventsSupported: false,
      selectedSubagentTaskId: null,
      teamTranscriptSelection: null,
      composerAssignee: null,
    }))
  },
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

export function notice(
  content: string,
  extra?: Pick<ChatMessage, 'isError' | 'historyTruncation'>,
): ChatMessage {
  return { id: generateId(), role: 'system', content, timestamp: Date.now(), ...extra }
}
