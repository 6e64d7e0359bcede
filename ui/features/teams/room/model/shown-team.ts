import { tasksWith } from '../../../../../shared/teams/task-status'
import type { TeamSnapshot, TeamSquadsReport } from '../../../../../shared/types/teams'
import type { RoomMember, RoomStage } from './types'

/** A team that the dashboard can show. */
export interface DashboardOption {
  id: string
  name: string
  members: { roleId: string; roleName: string }[]
  /** It runs beside the session that is shown. */
  live: boolean
}

export interface DashboardRoom {
  option: DashboardOption | null
  members: RoomMember[]
  tasks: RoomStage[]
  live: boolean
}

export function dashboardTeamOptions(
  live: TeamSnapshot | null,
  report: TeamSquadsReport | null,
): DashboardOption[] {
  const roleNames = new Map(report?.roles.map(({ id, name }) => [id, name]))
  const saved = (report?.squads ?? [])
    .filter(({ id }) => id !== live?.squadId)
    .map(({ id, name, members }) => ({
      id,
      name,
      members: members.map(({ roleId }) => ({ roleId, roleName: roleNames.get(roleId) ?? roleId })),
      live: false,
    }))
  if (!live) return saved
  const members = live.members.map(({ roleId, roleName }) => ({ roleId, roleName }))
  return [{ id: live.squadId, name: live.squadName, members, live: true }, ...saved]
}

/** A saved team shows only once it was chosen. */
export function resolveDashboardOption(
  options: DashboardOption[],
  selectedId: string | null,
): DashboardOption | null {
  const chosen = selectedId && options.find(({ id }) => id === selectedId)
  return chosen || (options.find(({ live }) => live) ?? null)
}

export function dashboardRoom(
  option: DashboardOption | null,
  live: TeamSnapshot | null,
): DashboardRoom {
  if (!option) return { option, members: [], tasks: [], live: false }
  if (option.live && live) {
    const members = live.members.map(({ name, roleName, status }) => ({
      owner: name,
      roleName,
      status,
    }))
    return { option, members, tasks: tasksWith(live.members, live.chain?.tasks), live: true }
  }
  const members = option.members.map(({ roleId, roleName }, index) => ({
    // The same role may be there twice.
    owner: `${roleId}#${index}`,
    roleName,
    status: 'running' as const,
  }))
  return { option, members, tasks: [], live: false }
}
