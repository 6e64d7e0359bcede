import { ArrowRight } from 'lucide-react'
import { memo, useEffect, useId } from 'react'
import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../../shared/agent/engine'
import { pathsEqual } from '../../../shared/paths'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { StatusDot } from '../../controls/status-dot'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { scheduleSessionListRefresh } from '../../store/shown/list'
import { activateWorkspaceIntent } from '../../store/subscriptions'
import { getSessionTitle } from '../sessions/labels'
import { SessionRuntimeIndicator } from '../sessions/runtime-indicator'
import { runtimeState } from './overview'

export const RuntimeCard = memo(function RuntimeCard({ runtime }: { runtime: SessionRuntimeInfo }) {
  const { t } = useTranslation()
  const titleId = useId()
  const { runtimeId, workspaceId, sessionPath, sessionId, activity, status } = runtime
  const workspace = useAppStore(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId))
  const listedTitle = useAppStore(({ sessionList }) => {
    const entry = sessionPath && sessionList.find(({ path }) => pathsEqual(path, sessionPath))
    return entry ? getSessionTitle(entry.name, entry.sessionId, entry.preview) : null
  })
  // A session that was left before its agent had written it is in no list yet.
  useEffect(() => {
    if (listedTitle === null && sessionPath && activity) {
      scheduleSessionListRefresh(useAppStore.getState)
    }
  }, [listedTitle, sessionPath, activity])
  const title = listedTitle ?? sessionId ?? t('missionControl.startingSession')
  const agent = agentEngineLabel(runtime.engine) ?? DEFAULT_AGENT_ENGINE_LABEL

  async function open(): Promise<void> {
    if (sessionPath) await activateWorkspaceIntent({ workspaceId, sessionPath })
  }

  async function review(): Promise<void> {
    await open()
    const { activeSessionRuntimeId, activeWorkspace, setCurrentView } = useAppStore.getState()
    const isShown = activeSessionRuntimeId === runtimeId && activeWorkspace?.id === workspaceId
    if (isShown) setCurrentView('diff')
  }

  return (
    <li className="card mission-card">
      <span className="mission-mark">
        <SessionRuntimeIndicator runtime={runtime} />
        {!activity && status === 'running' && (
          <StatusDot tone="success" label={t('missionControl.idle', { agent })} />
        )}
      </span>
      <span className="mission-lines">
        <strong id={titleId} className="truncate" title={title}>
          {title}
        </strong>
        <span className="mission-place small muted">
          <span className="truncate">{workspace?.name ?? t('missionControl.unknownProject')}</span>
          {` · ${t(`missionControl.runtimeState.${runtimeState(runtime)}`)}`}
        </span>
      </span>
      {sessionPath && workspace && (
        <>
          <button type="button" className="quiet" aria-describedby={titleId} onClick={open}>
            {t('missionControl.open')}
            <ArrowRight />
          </button>
          {(activity === 'completed' || workspace.kind === 'worktree') && (
            <button type="button" aria-describedby={titleId} onClick={review}>
              {t('missionControl.review')}
            </button>
          )}
        </>
      )}
    </li>
  )
})
