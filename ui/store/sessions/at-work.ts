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

/** Whether something runs in the active project beside the answer in the chat. */
export async function isProjectAtWork(state: AppStore): Promise<boolean> {
  const { activeWorkspace, activeSessionRuntimeId: shownId, activeTeams } = state
  const ids = Object.values(state.sessionRuntimes)
    .filter(({ workspaceId }) => workspaceId === activeWorkspace?.id)
    .map(({ runtimeId }) => runtimeId)
  const isSeen = ids.some((id) =>
    id === shownId ? isTeamBusy(activeTeams[id]) : looksAtWork(state, id),
  )
  return isSeen || (await Promise.all(ids.map(hasBackgroundWork))).includes(true)
}
