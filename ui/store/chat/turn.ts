import { isStoppedAnswer } from '../../../shared/prompts/prompt-outcome'
import type { AgentMessage } from '../../../shared/types/agent'
import { generateId } from '../../ids'
import { parseAgentMessage } from '../../model/messages/agent-message'
import { splitClaudeCliMarkers } from '../../model/messages/claude-cli-markers'
import { settleToolCalls } from '../../model/messages/running-tool-calls'
import type { ChatMessage, ChatToolCall } from '../../model/messages/types'
import type { StreamingToolCall, StreamingToolCalls } from '../shown/live-turn'
import type { AppStore, GetStore, SetStore } from '../store'
import { forgetStreamedText } from './streamed-text'

/** An answer is finished: its text goes into the transcript, its tool calls go on. */
export function commitAnswer(set: SetStore, get: GetStore, message: AgentMessage): void {
  forgetStreamedText()
  const state = get()
  const answer = Array.isArray(message.content) ? parseAgentMessage(message) : null
  const nativeIds = new Set(
    Array.isArray(message.content)
      ? message.content.flatMap((block) =>
          block?.type === 'toolCall' ? [String(block.id ?? '')] : [],
        )
      : [],
  )
  const nativeCalls = answer?.toolCalls?.filter(({ id }) => nativeIds.has(id)) ?? []
  const markerCalls = answer?.toolCalls?.filter(({ id }) => !nativeIds.has(id)) ?? []
  const committed = answerMessage(state, {
    ...(answer
      ? { content: answer.content, toolCalls: markerCalls }
      : splitClaudeCliMarkers(state.streamingContent, providerOf(state))),
    source: answer,
    isStopped: isStoppedAnswer(message),
  })
  set({
    ...(committed && { messages: [...state.messages, committed] }),
    streamingContent: '',
    streamingThinking: '',
    streamingToolCalls: withFinalCalls(state.streamingToolCalls, nativeCalls),
  })
}

/** The turn is over, or nothing more will come of it: all that is left of it is committed. */
export function completeTurn(set: SetStore, get: GetStore, message?: AgentMessage): void {
  forgetStreamedText()
  const state = get()
  const calls = [...state.streamingToolCalls]
  const text = splitClaudeCliMarkers(state.streamingContent, providerOf(state))
  const committed = answerMessage(state, {
    content: text.content,
    toolCalls: [...calls.map(([id, call]) => finishedCall(id, call)), ...text.toolCalls],
    source: { model: message?.model, provider: message?.provider },
    isStopped: false,
  })
  const known = settleToolCalls(state.messages)
  set({
    messages: committed ? [...known, committed, ...calls.flatMap(resultMessage)] : known,
    streamingContent: '',
    streamingThinking: '',
    ...(calls.length > 0 && { streamingToolCalls: new Map() }),
  })
}

const providerOf = ({ sessionState }: AppStore) => sessionState?.model?.provider

interface Answer {
  content: string
  toolCalls: ChatToolCall[]
  /** What the agent's own message tells. */
  source: Partial<ChatMessage> | null
  isStopped: boolean
}

function answerMessage(
  { streamingThinking, sessionState }: AppStore,
  { content, toolCalls, source, isStopped }: Answer,
): ChatMessage | null {
  const thinking = source?.thinking ?? streamingThinking
  if (!content && !thinking && toolCalls.length === 0 && !isStopped) return null
  const model = source?.model ?? sessionState?.model?.id
  const provider = source?.provider ?? sessionState?.model?.provider
  return {
    id: generateId(),
    role: 'assistant',
    content,
    timestamp: source?.timestamp ?? Date.now(),
    ...(thinking && { thinking }),
    initiallyShowThinking: streamingThinking !== '',
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(model && { model }),
    ...(provider && { provider }),
    ...(isStopped && { stopped: true }),
  }
}

/** The final message knows a call's whole arguments, and the order; the call itself may still run. */
function withFinalCalls(live: StreamingToolCalls, calls: ChatToolCall[]): StreamingToolCalls {
  if (calls.length === 0) return live
  const next = new Map(live)
  for (const { id, name, arguments: args } of calls) {
    next.delete(id)
    next.set(id, { isExecuting: true, ...live.get(id), name, args })
  }
  return next
}

function finishedCall(id: string, call: StreamingToolCall): ChatToolCall {
  const { name, args, result, isError, durationMs } = call
  return { id, name, arguments: args, result, isError, isExecuting: false, durationMs }
}

export function resultMessage([toolCallId, call]: [string, StreamingToolCall]): ChatMessage[] {
  if (call.result === undefined) return []
  return [
    {
      id: `${toolCallId}-result`,
      role: 'toolResult',
      content: call.result,
      timestamp: Date.now(),
      toolCallId,
      toolName: call.name,
    },
  ]
}
