import type {
  CouncilArbiterPayload,
  CouncilMemberResult,
  CouncilProgressChunk,
} from '../../../shared/types/council'
import type { CouncilConfig } from '../../../shared/types/settings'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import {
  appendStreamed,
  type CouncilRun,
  detectedAgents,
  resolveActiveMembers,
} from '../../model/council'
import type { GetStore, SetStore } from '../store'

/** What a run keeps from phase to phase. */
export type CouncilBase = Pick<CouncilRun, 'workspace' | 'request' | 'results'>

/** Shows a phase, and takes what is streamed into it until the call has answered. */
async function streamInto<Answer>(
  set: SetStore,
  get: GetStore,
  first: CouncilRun,
  take: (run: CouncilRun, progress: CouncilProgressChunk) => Partial<CouncilRun>,
  call: () => Promise<Answer>,
): Promise<Answer> {
  set({ councilRun: first })
  const unsubscribe = window.vellDesktop.council.onProgress((progress) => {
    const run = get().councilRun
    if (run?.phase === first.phase) set({ councilRun: { ...run, ...take(run, progress) } })
  })
  try {
    return await call()
  } finally {
    unsubscribe()
  }
}

/** Finds out who may sit on this council, and asks them. */
export async function runConsultStep(
  set: SetStore,
  get: GetStore,
  base: CouncilBase,
  config: CouncilConfig,
): Promise<{ results: CouncilMemberResult[] } | { error: string }> {
  const { council } = window.vellDesktop
  try {
    const membership = resolveActiveMembers(config, detectedAgents(await council.detect()))
    if (!membership.canRun) return { error: membership.reason }
    const members = membership.active
    return await streamInto(
      set,
      get,
      { ...base, phase: 'consulting', members, partials: {}, startedAt: Date.now() },
      ({ partials }, { id, chunk }) => ({
        partials: { ...partials, [id]: appendStreamed(partials?.[id], chunk) },
      }),
      () =>
        council.runConsultants({
          workspaceId: base.workspace.id,
          request: base.request,
          members,
          timeoutSeconds: config.timeoutSeconds,
          consensusMode: config.consensusMode,
        }),
    )
  } catch (error) {
    return { error: t('store.messages.councilFailed', { detail: formatIpcError(error) }) }
  }
}

export async function runArbiterStep(
  set: SetStore,
  get: GetStore,
  base: CouncilBase,
  payload: CouncilArbiterPayload,
): Promise<{ plan: string } | { error: string }> {
  try {
    return await streamInto(
      set,
      get,
      { ...base, phase: 'merging', consensus: '' },
      ({ consensus }, { chunk }) => ({ consensus: appendStreamed(consensus, chunk) }),
      () => window.vellDesktop.council.arbiter({ ...payload, workspaceId: base.workspace.id }),
    )
  } catch (error) {
    return { error: t('store.messages.arbiterFailed', { detail: formatIpcError(error) }) }
  }
}
