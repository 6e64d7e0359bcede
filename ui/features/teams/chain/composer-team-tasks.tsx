import { useState } from 'react'
import type { TeamSessionTasks } from '../../../../shared/types/teams'
import { isSameData } from '../../../../shared/values'
import { useRepeatedRead } from '../../../controls/use-repeated-read'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { useChatVisible } from '../../../store/views/visibility'
import { SharedFolder } from '../shared-folder'
import { TeamChainStrip } from './team-chain-strip'

const POLL_MS = 1000

export function ComposerTeamTasks() {
  return (
    <>
      <SharedFolder team={useAppStore(shownTeam)} />
      <LastTasks />
    </>
  )
}

/** The tasks of the session's last team, while no running team shows its own. */
function LastTasks() {
  const isOpen = useAppStore((state) => state.teamTasksOpen)
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const hasLiveChain = useAppStore((state) => Boolean(shownTeam(state)?.chain?.tasks.length))
  const isVisible = useChatVisible()
  if (!isOpen || hasLiveChain || !isVisible) return null
  return runtimeId ? <StoredChain key={runtimeId} runtimeId={runtimeId} /> : <Loading />
}

function Loading() {
  const { t } = useTranslation()
  return (
    <p role="status" className="task-chain task-chain-note">
      {t('chat.teamTasks.loading')}
    </p>
  )
}

function StoredChain({ runtimeId }: { runtimeId: string }) {
  const { t } = useTranslation()
  const { snapshot, refreshFailed } = useSessionTeamTasks(runtimeId)
  const tasks = snapshot?.chain?.tasks ?? []
  return (
    <>
      {refreshFailed && (
        <p role="status" className="notice warning small">
          {t('chat.teamTasks.refreshFailed')}
        </p>
      )}
      {tasks.length > 0 ? (
        <TeamChainStrip runtimeId={runtimeId} tasks={tasks} running={snapshot?.running === true} />
      ) : snapshot ? (
        <p className="task-chain task-chain-note">{t('chat.teamTasks.empty')}</p>
      ) : (
        <Loading />
      )}
    </>
  )
}

function useSessionTeamTasks(runtimeId: string) {
  const [snapshot, setSnapshot] = useState<TeamSessionTasks | null>(null)
  const [refreshFailed, setRefreshFailed] = useState(false)
  useRepeatedRead(async () => {
    try {
      const next = await window.vellDesktop.teamActive.getSessionTasks(runtimeId)
      // The same object, so that nothing is drawn anew.
      setSnapshot((shown) => (isSameData(shown, next) ? shown : next))
      setRefreshFailed(false)
    } catch {
      setRefreshFailed(true)
    }
    return POLL_MS
  }, true)
  return { snapshot, refreshFailed }
}
