import { isBusy } from '../../../shared/agent/activity'
import { isTeamBusy } from '../../model/tasks/team-busy'
import type { AppStore } from '../store'

/** Whether the end of a tab's agent would end its turn, or the team that it handed the work to. */
export function looksAtWork(
  { sessionRuntimes, activeTeams }: AppStore,
  runtimeId: string,
): boolean {
  const runtime = sessionRuntimes[runtimeId]
  return (runtime !== undefined && isBusy(runtime)) || isTeamBusy(activeTeams[runtimeId])
}

/** Whether it would end a workflow or subagents. Only main knows, and doesn't tell unasked. */
export const hasBackgroundWork = (runtimeId: string): Promise<boolean> =>
  window.vellDesktop.session.hasBackgroundWork(runtimeId)

export async function isAnyAtWork(state: AppStore, runtimeIds: string[]): Promise<boolean> {
  if (runtimeIds.some((id) => looksAtWork(state, id))) return true
  return (await Promise.all(runtimeIds.map(hasBackgroundWork))).includes(true)
}

export const runtimesOfWorkspace = (state: AppStore, workspaceId: string | undefined): string[] =>
  Object.values(state.sessionRuntimes)
    .filter((runtime) => runtime.workspaceId === workspaceId)
    .map(({ runtimeId }) => runtimeId)

/**
 * Whether its files may be changing. A teammate with a worktree of its own leaves them alone, and a
 * task that was given up stays open but bars nothing.
 */
export const isWorkspaceAtWork = (state: AppStore, workspaceId: string): boolean =>
  runtimesOfWorkspace(state, workspaceId).some(
    (id) =>
      isBusy(state.sessionRuntimes[id]!) ||
      state.activeTeams[id]?.members.some((member) => member.isWorking && !member.hasWorktree),
  )

/** Whether something runs in the active project beside the answer in the chat. */
export async function hasOtherWork(state: AppStore): Promise<boolean> {
  const { activeWorkspace, activeSessionRuntimeId: shownId, activeTeams } = state
  const ids = runtimesOfWorkspace(state, activeWorkspace?.id)
  if (isTeamBusy(activeTeams[shownId ?? ''])) return true
  if (shownId && (await hasBackgroundWork(shownId))) return true
  return isAnyAtWork(
    state,
    ids.filter((id) => id !== shownId),
  )
}
