import type { TeamSnapshot } from '../../../shared/types/teams'

export const isTeamBusy = (team: TeamSnapshot | undefined): boolean =>
  team?.state === 'starting' ||
  (team?.chain?.tasks.some(({ status }) => status === 'in_progress') ?? false)
