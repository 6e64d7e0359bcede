import type { CouncilMemberId } from '../types/settings'

/** The order in which members are listed, asked and shown. */
export const COUNCIL_AGENT_IDS: readonly CouncilMemberId[] = ['vell', 'claude', 'codex']

const LABELS: Record<CouncilMemberId, string> = { vell: 'Vell', claude: 'Claude', codex: 'Codex' }

export const councilAgentLabel = (id: CouncilMemberId): string => LABELS[id]

export const MIN_TIMEOUT_SECONDS = 10
export const MAX_TIMEOUT_SECONDS = 600
export const DEFAULT_TIMEOUT_SECONDS = 240

export function clampTimeoutSeconds(raw: number): number {
  if (!Number.isFinite(raw)) return DEFAULT_TIMEOUT_SECONDS
  return Math.min(MAX_TIMEOUT_SECONDS, Math.max(MIN_TIMEOUT_SECONDS, Math.round(raw)))
}

/** Characters kept of a plan, of an error and of what a card streams. */
export const MAX_COUNCIL_TEXT_LENGTH = 100_000
