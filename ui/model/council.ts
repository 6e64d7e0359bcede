import { COUNCIL_AGENT_IDS, MAX_COUNCIL_TEXT_LENGTH } from '../../shared/agent/council'
import type { CouncilDetection, CouncilMemberResult } from '../../shared/types/council'
import type { CouncilConfig, CouncilMemberId } from '../../shared/types/settings'
import type { Workspace } from '../../shared/types/workspace'
import { t } from '../i18n'

const MIN_COUNCIL_MEMBERS = 2

export interface CouncilRun {
  phase: 'detecting' | 'consulting' | 'merging' | 'awaiting-approval' | 'refused'
  /** Where it was asked: all runs read this one, and the plan is for it. */
  workspace: Pick<Workspace, 'id' | 'name'>
  request: string
  results: CouncilMemberResult[]
  members?: CouncilMemberId[]
  /** What each member has streamed so far. */
  partials?: Partial<Record<CouncilMemberId, string>>
  startedAt?: number
  consensus?: string
  reason?: string
}

type CouncilMembership = { active: CouncilMemberId[] } & (
  | { canRun: true }
  | { canRun: false; reason: string }
)

export type DetectedAgents = Partial<Record<CouncilMemberId, boolean>>

export const detectedAgents = ({ agents }: CouncilDetection): DetectedAgents =>
  Object.fromEntries(agents.map(({ id, found }) => [id, found]))

export function resolveActiveMembers(
  config: CouncilConfig,
  detected: DetectedAgents,
): CouncilMembership {
  const active = COUNCIL_AGENT_IDS.filter((id) => config.members[id] && detected[id])
  if (config.enabled && active.length >= MIN_COUNCIL_MEMBERS) return { canRun: true, active }
  const reason = config.enabled
    ? t('errors.council.notEnoughMembers', { min: MIN_COUNCIL_MEMBERS })
    : t('errors.council.planningDisabled')
  return { canRun: false, active, reason }
}

export const hasQuorum = (results: CouncilMemberResult[]): boolean =>
  results.some(({ status }) => status === 'contributed')

/** Progress doesn't say which council it is from, so only one may be at work. */
export const isCouncilAtWork = (run: CouncilRun | null): boolean =>
  run !== null && run.phase !== 'awaiting-approval' && run.phase !== 'refused'

/** Of a long stream the end is kept, which is what the user watches. */
export const appendStreamed = (streamed: string | undefined, chunk: string): string =>
  ((streamed ?? '') + chunk).slice(-MAX_COUNCIL_TEXT_LENGTH)

const APPROVED_PLAN = [
  'Implement the following plan. It was reviewed and approved by the user.',
  '',
  'APPROVED PLAN:',
  '',
].join('\n')

export const buildImplementationPrompt = (plan: string): string => APPROVED_PLAN + plan

/** What the user has written before it, if a plan that came back was sent with more. */
export const withoutApprovedPlan = (prompt: string): string => prompt.split(APPROVED_PLAN, 1)[0]!
