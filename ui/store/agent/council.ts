import type { CouncilMemberResult } from '../../../shared/types/council'
import type { CouncilMemberId } from '../../../shared/types/settings'
import { shownWorkspaceId } from '../prompts/composer'
import { deliverPrompt } from '../prompts/deliver'
import { whileShown } from '../shown/questions'
import type { Slice } from '../store'

interface CouncilRun {
  phase: 'detecting' | 'consulting' | 'merging' | 'awaiting-approval' | 'refused'
  request: string
  results: CouncilMemberResult[]
  members?: CouncilMemberId[]
  /** What each member has streamed so far. */
  partials?: Partial<Record<CouncilMemberId, string>>
  startedAt?: number
  consensus?: string
  reason?: string
}

export interface CouncilSlice {
  councilRun: CouncilRun | null
  approveCouncilPlan: () => Promise<void>
  cancelCouncil: () => void
}

export const createCouncilSlice: Slice<CouncilSlice> = (set, get) => ({
  councilRun: null,
  approveCouncilPlan: async () => {
    const run = get().councilRun
    const plan = run?.phase === 'awaiting-approval' ? run.consensus : undefined
    if (!plan?.trim()) return
    const isShown = whileShown(get)
    const workspaceId = shownWorkspaceId(get())
    set({ councilRun: null })
    const message = buildImplementationPrompt(plan)
    if (await deliverPrompt(set, get, { message })) return
    // The plan stays up for approval where it was made, else it waits there as a draft.
    if (isShown() && get().councilRun === null) {
      set({ councilRun: run })
    } else {
      get().returnToComposer(workspaceId, { text: message, attachments: [] })
    }
  },
  cancelCouncil: () => set({ councilRun: null }),
})

function buildImplementationPrompt(plan: string): string {
  return [
    'Implement the following plan. It was reviewed and approved by the user.',
    '',
    'APPROVED PLAN:',
    plan,
  ].join('\n')
}
