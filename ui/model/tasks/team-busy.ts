import { tasksWith } from '../../../shared/teams/task-status'
import type { TeamSnapshot } from '../../../shared/types/teams'

/** The chain alone doesn't tell: its files are read a moment after a teammate has begun. */
export const isTeamBusy = (team: TeamSnapshot | undefined): boolean =>
  team !== undefined &&
  (team.state === 'starting' ||
    team.members.some(({ isWorking }) => isWorking) ||
    tasksWith(team.members, team.chain?.tasks).some(({ status }) => status === 'in_progress'))
