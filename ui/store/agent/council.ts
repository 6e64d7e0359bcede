import { type TextKey, t } from '../../i18n'
import {
  buildImplementationPrompt,
  type CouncilRun,
  hasQuorum,
  isCouncilAtWork,
} from '../../model/council'
import { composerWorkspaceId } from '../prompts/composer'
import { deliverPrompt } from '../prompts/deliver'
import { isSessionOnItsWay } from '../prompts/queued'
import { requestedSession } from '../shown/navigation'
import { whileShown } from '../shown/questions'
import type { AppStore, Slice } from '../store'
import { type CouncilBase, runArbiterStep, runConsultStep } from './council-steps'

export interface CouncilSlice {
  councilRun: CouncilRun | null
  /** A request that leads to no plan goes back to the composer. */
  runCouncil: (request: string) => Promise<void>
  /** False when the plan is still the one from before. */
  reviseCouncilPlan: (feedback: string) => Promise<boolean>
  /** Sends the plan to the agent of the workspace that it was made for. */
  approveCouncilPlan: () => Promise<void>
  cancelCouncil: () => void
}

const isShowing = ({ activeWorkspace, awaitedWorkspaceId }: AppStore, workspaceId: string) =>
  awaitedWorkspaceId === null && activeWorkspace?.id === workspaceId

const awaitsApproval = (run: CouncilRun | null): run is CouncilRun & { consensus: string } =>
  run?.phase === 'awaiting-approval' && Boolean(run.consensus?.trim())

export const createCouncilSlice: Slice<CouncilSlice> = (set, get) => {
  const findWorkspace = (id: string) => get().workspaces.find((workspace) => workspace.id === id)
  const giveBack = (workspaceId: string, text: string) =>
    get().returnToComposer(workspaceId, { text, attachments: [] })

  const refuse = (base: CouncilBase, reason: string) => {
    set({ councilRun: { ...base, phase: 'refused', reason } })
    giveBack(base.workspace.id, base.request)
  }

  /** False when its start has failed before the user's eyes: the composer says why. */
  const provideAgent = async (workspaceId: string) => {
    if (!isShowing(get(), workspaceId) || get().vellStatus === 'running') return true
    await get().startVell()
    return !isShowing(get(), workspaceId) || get().vellStatus === 'running'
  }

  /** What keeps a plan from going to the chat of that workspace now. */
  const obstacleIn = (workspaceId: string): TextKey | null => {
    if (!findWorkspace(workspaceId)) return 'council.notSent.projectGone'
    if (!isShowing(get(), workspaceId)) return 'council.notSent.notSwitched'
    return get().isStreaming ? 'council.notSent.turnRunning' : null
  }

  return {
    councilRun: null,
    runCouncil: async (request) => {
      if (!request.trim()) return
      const { settings, councilRun: earlier } = get()
      const workspaceId = composerWorkspaceId(get())
      const name = findWorkspace(workspaceId)?.name
      if (name === undefined) get().showChatHint('noProject')
      if (name === undefined || !settings || isCouncilAtWork(earlier)) {
        return giveBack(workspaceId, request)
      }

      const asked = { workspace: { id: workspaceId, name }, request, results: [] }
      set({ councilRun: { ...asked, phase: 'detecting' } })
      if (!(await provideAgent(workspaceId))) {
        set({ councilRun: earlier })
        return giveBack(workspaceId, request)
      }
      const consulted = await runConsultStep(set, get, asked, settings.council)
      if ('error' in consulted) return refuse(asked, consulted.error)

      const { results } = consulted
      const base = { ...asked, results }
      if (!hasQuorum(results)) return refuse(base, t('store.messages.councilNoQuorum'))
      const { timeoutSeconds } = settings.council
      const payload = { kind: 'merge', request, results, timeoutSeconds } as const
      const merged = await runArbiterStep(set, get, base, payload)
      if ('error' in merged) return refuse(base, merged.error)
      set({ councilRun: { ...base, phase: 'awaiting-approval', consensus: merged.plan } })
    },
    reviseCouncilPlan: async (feedback) => {
      const { councilRun: run, settings } = get()
      if (!awaitsApproval(run) || !feedback.trim() || !settings) return false
      const { workspace, request, results, consensus: plan } = run
      const base = { workspace, request, results }
      const { timeoutSeconds } = settings.council
      const payload = { kind: 'revise', request, plan, feedback, timeoutSeconds } as const
      const revised = await runArbiterStep(set, get, base, payload)
      if ('error' in revised) set({ councilRun: { ...run, reason: revised.error } })
      else set({ councilRun: { ...base, phase: 'awaiting-approval', consensus: revised.plan } })
      return 'plan' in revised
    },
    approveCouncilPlan: async () => {
      const run = get().councilRun
      if (!awaitsApproval(run)) return
      const { id } = run.workspace
      if (findWorkspace(id) && !isShowing(get(), id)) await get().activateWorkspace(id)
      // Cancelled, revised or approved a second time on the way there.
      if (get().councilRun !== run) return
      const obstacle = obstacleIn(id)
      if (obstacle) {
        const project = (findWorkspace(id) ?? run.workspace).name
        return set({ councilRun: { ...run, reason: t(obstacle, { project }) } })
      }

      set({ councilRun: null })
      const message = buildImplementationPrompt(run.consensus)
      // Like a prompt that is typed while the session is still being opened.
      if (isSessionOnItsWay(get()) || requestedSession() !== null) {
        return get().queuePrompt(id, message, [])
      }
      const isShown = whileShown(get)
      if (await deliverPrompt(set, get, { message })) return
      // The plan stays up for approval where it was made, else it waits there as a draft.
      if (isShown() && get().councilRun === null) set({ councilRun: run })
      else giveBack(id, message)
    },
    cancelCouncil: () => set({ councilRun: null }),
  }
}
