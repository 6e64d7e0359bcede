/*
 * Connects the store to the room view. The running team and the saved ones are merged into a list
 * of options, the selected id picks one of them, and the room to show is derived from that option.
 * Both steps are memoised, which works only because `useUnchanged` keeps the running team the same
 * object while its content is the same. Choosing an option writes its id to the store, and the new
 * choice comes back by the same path.
 */
import { useEffect, useMemo, useState } from 'react'
import type { TeamSquadsReport } from '../../../../shared/types/teams'
import { isSameData } from '../../../../shared/values'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { SharedFolder } from '../shared-folder'
import { dashboardRoom, dashboardTeamOptions, resolveDashboardOption } from './model/shown-team'
import type { RoomAgent } from './model/types'
import { RoomView } from './room-view'

/** The team that runs beside the session in view, or a saved one as a still picture. */
export function TeamDashboard() {
  const { t } = useTranslation()
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const live = useUnchanged(useAppStore(shownTeam) ?? null)
  const selectedId = useAppStore((state) => state.teamDashboardSquadId)
  const select = useAppStore((state) => state.setTeamDashboardSquadId)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const openTeamTranscript = useAppStore((state) => state.openTeamTranscript)
  const report = useSavedTeams()

  const options = useMemo(() => dashboardTeamOptions(live, report), [live, report])
  const option = resolveDashboardOption(options, selectedId)
  const room = useMemo(() => dashboardRoom(option, live), [option, live])

  function openMember({ owner, roleName, stage }: RoomAgent) {
    // Only a member of a live room has a transcript to open here, and it takes a session to open
    // it in; for a saved team the click does nothing.
    if (!runtimeId || !room.live) return
    setCurrentView('chat')
    // Not awaited: the view has already switched to the chat. A member without a stage is passed
    // on with empty task fields and the status `pending`.
    void openTeamTranscript({
      runtimeId,
      memberName: owner,
      roleName,
      taskId: stage?.id ?? '',
      subject: stage?.subject ?? '',
      status: stage?.status ?? 'pending',
    })
  }

  const idleSubtitle = t(
    runtimeId ? 'team.dashboard.idleSubtitle' : 'team.dashboard.noSessionTitle',
  )
  const roomSubtitle = t('team.dashboard.roomSubtitle', {
    room: t('team.dashboard.roomTitle'),
    n: room.members.length,
  })
  return (
    <RoomView
      room={room}
      notes={room.live && live && <SharedFolder team={live} />}
      title={option?.name ?? t('team.dashboard.workspaceTitle')}
      subtitle={option ? roomSubtitle : idleSubtitle}
      options={options}
      onSelect={select}
      onOpenMember={openMember}
    />
  )
}

/** Null until they are read, and when they can't be: then only a running team can be shown. */
function useSavedTeams(): TeamSquadsReport | null {
  const [report, setReport] = useState<TeamSquadsReport | null>(null)
  // Read once when the dashboard mounts, so teams saved later don't appear until it mounts again.
  useEffect(() => {
    window.vellDesktop.teamSquads.list().then(setReport, () => {})
  }, [])
  return report
}

/** Every push brings all teams anew, also when another one changed. */
function useUnchanged<Value>(value: Value): Value {
  const [kept, setKept] = useState(value)
  // While the content is equal, the older object is returned, so memos that depend on it don't run
  // again.
  if (kept === value || isSameData(kept, value)) return kept
  // Setting state while rendering makes React render again at once with the new value. The check
  // above has to come first: it ends that second pass, which would otherwise repeat without end.
  setKept(value)
  return value
}
