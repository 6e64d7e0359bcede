import { Clock, Layers } from 'lucide-react'
import { useMemo } from 'react'
import { type Run, useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { getSessionTitle } from '../sessions/labels'
import { StatsPanel, useStats } from '../stats/stats-panel'
import { ChangedFiles } from './changed-files'
import { openDiff, openSession, openWorkspace } from './open-work'
import { EmptyHint, SectionLabel } from './section'

const MAX_RECENT_WORKSPACES = 6
const MAX_RECENT_SESSIONS = 5

export function Summary() {
  const { isBusy, run } = useBusy()
  const stats = useStats()
  return (
    <div className="home-summary" inert={isBusy}>
      {stats && <StatsPanel stats={stats} />}
      {/* Its place is below the figures, which take a moment. */}
      <div className={`home-recent${stats ? '' : ' late'}`}>
        <ChangedFiles onOpen={(workspaceId) => run(openDiff(workspaceId))} />
        <div>
          <RecentWorkspaces run={run} />
          <RecentSessions run={run} />
        </div>
      </div>
    </div>
  )
}

function RecentWorkspaces({ run }: { run: Run }) {
  const { t } = useTranslation()
  const workspaces = useAppStore((state) => state.workspaces)
  const activeId = useAppStore((state) => state.activeWorkspace?.id)
  const recent = useMemo(
    () =>
      workspaces
        .toSorted((a, b) => b.lastActiveAt - a.lastActiveAt)
        .slice(0, MAX_RECENT_WORKSPACES),
    [workspaces],
  )
  return (
    <section className="card">
      <SectionLabel text={t('home.recentWorkspaces.title')} />
      {recent.length === 0 && <EmptyHint text={t('home.recentWorkspaces.empty')} />}
      {recent.map(({ id, name, path, color }) => (
        <button
          key={id}
          type="button"
          className="quiet home-row"
          onClick={() => run(openWorkspace(id))}
        >
          <Layers color={color} />
          <span className="home-row-text">
            <span className="truncate">{name}</span>
            <span className="truncate muted small" title={path}>
              {path}
            </span>
          </span>
          {id === activeId && <span className="badge">{t('home.recentWorkspaces.last')}</span>}
        </button>
      ))}
    </section>
  )
}

function RecentSessions({ run }: { run: Run }) {
  const { t } = useTranslation()
  const sessions = useAppStore((state) => state.sessionList)
  const archived = useAppStore((state) => state.archivedSessions)
  const recent = useMemo(
    () =>
      sessions.filter(({ sessionId }) => !(sessionId in archived)).slice(0, MAX_RECENT_SESSIONS),
    [sessions, archived],
  )
  return (
    <section className="card">
      <SectionLabel text={t('home.recentSessions.title')} />
      {recent.length === 0 && <EmptyHint text={t('home.recentSessions.empty')} />}
      {recent.map((session) => (
        <button
          key={session.path}
          type="button"
          className="quiet home-row"
          onClick={() => run(openSession(session))}
        >
          <Clock />
          <span className="home-row-text">
            <span className="truncate">
              {getSessionTitle(session.name, session.sessionId, session.preview)}
            </span>
            <span className="truncate muted small">{session.projectName}</span>
          </span>
        </button>
      ))}
    </section>
  )
}
