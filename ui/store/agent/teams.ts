import { type TeamTaskStatus, taskAtHand } from '../../../shared/teams/task-status'
import type {
  TeamActiveReport,
  TeamChain,
  TeamPackageActionResult,
  TeamPackageStatus,
  TeamRoleWithPrompt,
  TeamSnapshot,
  TeamSquad,
} from '../../../shared/types/teams'
import { isSameData } from '../../../shared/values'
import { whileShown } from '../shown/questions'
import type { AppStore, Slice } from '../store'
import { forgetTeammatesExcept } from './teammate-turns'

export interface TeamTranscriptSelection {
  runtimeId: string
  memberName: string
  roleName: string
  /** Of the member's task in the chain; empty when it has none. */
  taskId: string
  subject: string
  status: TeamTaskStatus
}

export type TeamTab = 'dashboard' | 'config' | 'roles'

export interface TeamsSlice {
  /** By the runtime id of the session that leads the team. */
  activeTeams: TeamActiveReport
  teamTranscriptSelection: TeamTranscriptSelection | null
  teamTab: TeamTab
  teamDashboardSquadId: string | null
  teamRoleDraft: TeamRoleWithPrompt | null
  teamSquadDraft: TeamSquad | null
  teamTasksOpen: boolean
  teamPackageStatus: TeamPackageStatus | null
  teamPackageDismissedVersion: string | null
  setActiveTeams: (teams: TeamActiveReport) => void
  openTeamTranscript: (selection: TeamTranscriptSelection) => Promise<void>
  setTeamTab: (tab: TeamTab) => void
  setTeamDashboardSquadId: (squadId: string | null) => void
  setTeamRoleDraft: (draft: TeamRoleWithPrompt | null) => void
  setTeamSquadDraft: (draft: TeamSquad | null) => void
  toggleTeamTasks: () => Promise<void>
  setTeamPackageStatus: (status: TeamPackageStatus) => void
  refreshTeamPackageStatus: () => Promise<void>
  checkTeamPackageUpdate: () => Promise<void>
  installTeamPackage: () => Promise<TeamPackageActionResult>
  upgradeTeamPackage: () => Promise<TeamPackageActionResult>
  dismissTeamPackageUpdate: () => void
}

export const createTeamsSlice: Slice<TeamsSlice> = (set, get) => {
  const keepStatus = async (status: Promise<TeamPackageStatus>) => {
    try {
      set({ teamPackageStatus: await status })
    } catch {
      // What was known before stays shown.
    }
  }
  const changePackage = async (change: Promise<TeamPackageActionResult>) => {
    const result = await change
    set({ teamPackageStatus: result.status })
    return result
  }

  return {
    activeTeams: {},
    teamTranscriptSelection: null,
    teamTab: 'dashboard',
    teamDashboardSquadId: null,
    teamRoleDraft: null,
    teamSquadDraft: null,
    teamTasksOpen: false,
    teamPackageStatus: null,
    teamPackageDismissedVersion: null,
    setActiveTeams: (activeTeams) => {
      forgetTeammatesExcept(activeTeams)
      set(({ teamTranscriptSelection: shown }) => ({
        activeTeams,
        teamTranscriptSelection: shown && followTask(shown, activeTeams),
      }))
    },
    openTeamTranscript: async (selection) => {
      if (await get().setChatSidePanel('team')) set({ teamTranscriptSelection: selection })
    },
    setTeamTab: (teamTab) => set({ teamTab }),
    setTeamDashboardSquadId: (teamDashboardSquadId) => set({ teamDashboardSquadId }),
    setTeamRoleDraft: (teamRoleDraft) => set({ teamRoleDraft }),
    setTeamSquadDraft: (teamSquadDraft) => set({ teamSquadDraft }),
    toggleTeamTasks: async () => {
      const { teamTasksOpen, activeSessionRuntimeId: runtimeId, activeTeams, showChatHint } = get()
      if (teamTasksOpen) {
        set({ teamTasksOpen: false })
        return
      }
      if (!runtimeId) {
        showChatHint('noTeamTasks')
        return
      }
      const isShown = whileShown(get)
      const hasTasks =
        hasStages(activeTeams[runtimeId]) ||
        (await window.vellDesktop.teamActive
          .getSessionTasks(runtimeId)
          .then(hasStages, () => false))
      if (!isShown()) return
      if (hasTasks) set({ chatHint: null, teamTasksOpen: true })
      else showChatHint('noTeamTasks')
    },
    setTeamPackageStatus: (teamPackageStatus) => set({ teamPackageStatus }),
    refreshTeamPackageStatus: () => keepStatus(window.vellDesktop.team.packageStatus()),
    checkTeamPackageUpdate: () => keepStatus(window.vellDesktop.team.checkPackageUpdate()),
    installTeamPackage: () => changePackage(window.vellDesktop.team.installPackage()),
    upgradeTeamPackage: () => changePackage(window.vellDesktop.team.upgradePackage()),
    dismissTeamPackageUpdate: () =>
      set(({ teamPackageStatus }) => ({
        teamPackageDismissedVersion: teamPackageStatus?.latestVersion ?? null,
      })),
  }
}

/** The log goes on with the teammate's next task, and keeps what became of the last one. */
function followTask(
  shown: TeamTranscriptSelection,
  teams: TeamActiveReport,
): TeamTranscriptSelection {
  const tasks = teams[shown.runtimeId]?.chain?.tasks ?? []
  const atHand = taskAtHand(shown.memberName, tasks)
  const last = tasks.find(({ id }) => id === shown.taskId)
  const task = atHand?.status === 'in_progress' ? atHand : (last ?? atHand)
  if (!task) return shown
  const next = { ...shown, taskId: task.id, subject: task.subject, status: task.status }
  return isSameData(shown, next) ? shown : next
}

function hasStages(team: { chain: TeamChain | null } | undefined): boolean {
  return Boolean(team?.chain?.tasks.length)
}

/** The team beside the session that is shown. */
export const shownTeam = ({
  activeSessionRuntimeId: id,
  activeTeams,
}: AppStore): TeamSnapshot | undefined => (id === null ? undefined : activeTeams[id])
