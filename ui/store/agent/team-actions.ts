import type { TeamStartErrorCode } from '../../../shared/types/teams'
import { formatIpcError } from '../../failures'
import { type TextKey, t } from '../../i18n'
import type { AppStore, Slice } from '../store'

/** What the user has asked of a session's team, and why that failed. */
interface TeamAction {
  doing: 'start' | 'stop' | null
  error: string | null
}

export interface TeamActionsSlice {
  /** By runtime id: a start can take long, and another session be shown by its end. */
  teamActions: Record<string, TeamAction>
  startTeam: (runtimeId: string, squadId: string) => Promise<void>
  /** Also calls off a start. */
  stopTeam: (runtimeId: string) => Promise<void>
  forgetTeamError: (runtimeId: string) => void
}

const START_ERRORS: Partial<Record<TeamStartErrorCode, TextKey>> = {
  runtimeMissing: 'team.active.error.runtimeMissing',
  sessionNotReady: 'team.active.error.sessionNotReady',
  workspaceMissing: 'team.active.error.workspaceMissing',
  teamWorkspaceMissing: 'team.active.error.teamWorkspaceMissing',
  teamsExtensionMissing: 'team.active.error.teamsExtensionMissing',
  squadMissing: 'team.active.error.squadMissing',
  rolesMissing: 'team.active.error.rolesMissing',
  busy: 'team.active.error.busy',
}

const IDLE: TeamAction = { doing: null, error: null }

export const createTeamActionsSlice: Slice<TeamActionsSlice> = (set, get) => {
  const note = (runtimeId: string, action: TeamAction) =>
    set(({ teamActions }) => ({ teamActions: { ...teamActions, [runtimeId]: action } }))

  /** `work` answers why it was refused, if it was. */
  async function act(
    runtimeId: string,
    doing: TeamAction['doing'],
    work: () => Promise<string | null>,
  ): Promise<void> {
    const begun = { doing, error: null }
    note(runtimeId, begun)
    const error = await work().catch(formatIpcError)
    // What has become of a start that was called off is no news.
    if (get().teamActions[runtimeId] === begun) note(runtimeId, { doing: null, error })
  }

  return {
    teamActions: {},
    startTeam: (runtimeId, squadId) =>
      act(runtimeId, 'start', async () => {
        const result = await window.vellDesktop.teamActive.start({ runtimeId, squadId })
        if (result.ok) return null
        const { code, detail: message = '' } = result
        return t(START_ERRORS[code] ?? 'team.active.error.startFailed', { message })
      }),
    stopTeam: (runtimeId) =>
      act(runtimeId, 'stop', async () => {
        await window.vellDesktop.teamActive.stop(runtimeId)
        return null
      }),
    forgetTeamError: (runtimeId) => note(runtimeId, IDLE),
  }
}

/** Of the session that is shown. */
export const shownTeamAction = ({
  activeSessionRuntimeId: id,
  teamActions,
}: AppStore): TeamAction => (id !== null && teamActions[id]) || IDLE
