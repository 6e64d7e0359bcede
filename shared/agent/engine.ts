import type { AgentEngineKind } from '../types/agent'

export const DEFAULT_AGENT_ENGINE_LABEL = 'Vell'

const LABELS: Record<AgentEngineKind, string> = { vell: 'Vell', qor: 'QOR' }

/** The agent's name in texts; callers without an engine fall back to the default label. */
export const agentEngineLabel = (engine: AgentEngineKind | null | undefined): string | null =>
  engine ? LABELS[engine] : null
