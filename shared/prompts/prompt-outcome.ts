import type { AgentEngineKind, AgentEvent } from '../types/agent'
import { isRecord } from '../values'

const AGENT_ENGINE_KINDS: readonly AgentEngineKind[] = ['vell', 'qor']

export function isAgentEngineKind(value: unknown): value is AgentEngineKind {
  return AGENT_ENGINE_KINDS.some((kind) => kind === value)
}

export interface PromptRefusal {
  reason: string
}

/** As much of an agent's reply as the rules read; nothing about it is taken for granted. */
interface Reply {
  success?: unknown
  error?: unknown
  data?: unknown
}

const field = (record: unknown, name: string): unknown =>
  typeof record === 'object' && record !== null
    ? (record as Record<string, unknown>)[name]
    : undefined

const refusal = (reason: unknown): PromptRefusal => ({
  reason: typeof reason === 'string' ? reason : '',
})

export function promptRefusal(response: Reply | null | undefined): PromptRefusal | null {
  return response?.success === false ? refusal(response.error) : null
}

/** An extension's or a local command answered the prompt. */
export function promptRanWithoutAgent(response: Reply | null | undefined): boolean {
  return field(response?.data, 'agentInvoked') === false
}

export function reportsNoAgentRun(stateResponse: Reply | null | undefined): boolean {
  return stateResponse?.success === true && field(stateResponse.data, 'isStreaming') === false
}

/** Whether the engine sends a `prompt_result` event for every prompt. */
export function reportsPromptOutcome(engine: AgentEngineKind): boolean {
  return engine === 'qor'
}

export const isAnswer = (message: unknown): message is Record<string, unknown> =>
  isRecord(message) && message.role === 'assistant'

/** An answer that the user has stopped, as an agent reports and stores it. */
export const isStoppedAnswer = (message: unknown): message is Record<string, unknown> =>
  isAnswer(message) && message.stopReason === 'aborted'

/** The answer that has ended with this event, well or not. */
export function endedAnswer(event: Record<string, unknown>): Record<string, unknown> | undefined {
  const { type, message, messages } = event
  if (type === 'message_end') return isAnswer(message) ? message : undefined
  return type === 'agent_end' && Array.isArray(messages) ? messages.findLast(isAnswer) : undefined
}

export function promptResultRefusal(event: Partial<AgentEvent>): PromptRefusal | null {
  return event.status === 'error' ? refusal(field(event.error, 'message')) : null
}
