import type { AgentModelRef, AgentSessionState } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

// Agents come in many versions, and one wrongly typed value would keep the whole page from drawing.

export type ReportedModel = AgentModelRef & { name?: string; [field: string]: unknown }

export function readModel(value: unknown): ReportedModel | undefined {
  if (!isRecord(value)) return undefined
  const { provider, id } = value
  if (typeof provider !== 'string' || typeof id !== 'string') return undefined
  return { ...value, provider, id, name: readText(value.name) }
}

export function readSessionState(state: Record<string, unknown>): AgentSessionState {
  return {
    ...state,
    sessionFile: readText(state.sessionFile),
    sessionId: readText(state.sessionId),
    sessionName: readText(state.sessionName),
    thinkingLevel: readText(state.thinkingLevel),
    model: readModel(state.model),
  }
}

const readText = (value: unknown) => (typeof value === 'string' ? value : undefined)
