import '../../controls/page.css'
import './mission-control.css'
import { LayoutDashboard, Plus, RefreshCw } from 'lucide-react'
import { useEffect } from 'react'
import { pollWhileSeen } from '../../controls/poll-while-seen'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { attentionCount, liveRuntimes } from './overview'
import { RuntimeCard } from './runtime-card'
import { EmptyState, SectionHeading } from './section'
import { WorkflowActivity } from './workflow-activity'

/** The sessions and workflow runs of all projects at a glance. */
export function MissionControl() {
  const { t } = useTranslation()
  const sessionRuntimes = useAppStore((state) => state.sessionRuntimes)
  const activeId = useAppStore((state) => state.activeSessionRuntimeId)
  const runs = useAppStore((state) => state.workflowRuns)
  const refreshWorkflowRuns = useAppStore((state) => state.refreshWorkflowRuns)
  const setTaskLauncherOpen = useAppStore((state) => state.setTaskLauncherOpen)
  useEffect(() => pollWhileSeen(refreshWorkflowRuns), [refreshWorkflowRuns])
  const runtimes = liveRuntimes(sessionRuntimes, activeId)
  const attention = attentionCount(runtimes, runs)

  return (
    <section className="page page-list mission-control" aria-label={t('missionControl.title')}>
      <header className="page-heading">
        <LayoutDashboard />
        <h1>{t('missionControl.title')}</h1>
        {attention > 0 && (
          <span className="badge warning">
            {t('missionControl.needsAttention', { count: attention })}
          </span>
        )}
        <span className="mission-actions">
          <button
            type="button"
            title={t('missionControl.refreshWorkflowRuns')}
            onClick={() => void refreshWorkflowRuns()}
          >
            <RefreshCw />
            {t('common.refresh')}
          </button>
          <button type="button" className="primary" onClick={() => setTaskLauncherOpen(true)}>
            <Plus />
            {t('missionControl.newTask')}
          </button>
        </span>
      </header>
      <p className="muted">{t('missionControl.subtitle')}</p>
      <div className="mission-body">
        <SectionHeading title={t('missionControl.liveSessions')} count={runtimes.length} />
        {runtimes.length === 0 ? (
          <EmptyState>{t('missionControl.noLiveRuntimes')}</EmptyState>
        ) : (
          <ul className="mission-cards" aria-label={t('missionControl.liveSessions')}>
            {runtimes.map((runtime) => (
              <RuntimeCard key={runtime.runtimeId} runtime={runtime} />
            ))}
          </ul>
        )}
        <WorkflowActivity />
      </div>
    </section>
  )
}
