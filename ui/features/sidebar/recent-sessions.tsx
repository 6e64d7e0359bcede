/*
 * Lists recent sessions in the sidebar in one of two forms. With an active workspace it shows that
 * project's sessions as a flat list, otherwise it shows groups by project that fold out.
 * Filtering, ordering and limits come from the session-groups helpers, whose results are memoized
 * because they walk the whole list. Only the open or closed state of the groups is kept here.
 */
import { ChevronRight, Folder } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { startNewSession } from './project-section'
import {
  groupRecentSessions,
  type RecentSessionGroup,
  recentInProject,
  sessionGroupKey,
} from './session-groups'
import { SessionRow } from './session-row'

export function RecentSessions({ sessions }: { sessions: SessionListEntry[] }) {
  const { t } = useTranslation()
  const project = useAppStore((state) => state.activeWorkspace?.name)
  // The path, not the name, decides between the two forms, since sessions are matched to a project
  // by path.
  const path = useAppStore((state) => state.activeWorkspace?.path)
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const setSessionsScope = useAppStore((state) => state.setSessionsScope)
  return (
    <section className="sidebar-section sidebar-recent">
      <div className="sidebar-caption">
        <h2 className="truncate">
          {project
            ? t('sidebar.recentSessions.headingWithProject', { project })
            : t('sidebar.recentSessions.headingNoProject')}
        </h2>
        <button
          type="button"
          className="link"
          onClick={() => {
            // Sets the scope before showing the view, because the sidebar's Sessions entry sets it
            // to 'current'.
            setSessionsScope('all')
            setCurrentView('sessions')
          }}
        >
          {t('sidebar.recentSessions.viewAll')}
        </button>
      </div>
      <div className="sidebar-scroller">
        {path === undefined ? (
          <ProjectGroups sessions={sessions} />
        ) : (
          <ProjectSessions sessions={sessions} path={path} />
        )}
      </div>
    </section>
  )
}

/**
 * Falls back to a hint with a button for a new session when none belongs to the project.
 */
function ProjectSessions({ sessions, path }: { sessions: SessionListEntry[]; path: string }) {
  const { t } = useTranslation()
  const recent = useMemo(() => recentInProject(sessions, path), [sessions, path])
  if (recent.length > 0) return recent.map((entry) => <SessionRow key={entry.path} entry={entry} />)
  return (
    <p className="muted small sidebar-empty late">
      {t('sidebar.recentSessions.emptyInProject')}{' '}
      <button type="button" className="link" onClick={startNewSession}>
        {t('sidebar.recentSessions.startOneNow')}
      </button>
    </p>
  )
}

function ProjectGroups({ sessions }: { sessions: SessionListEntry[] }) {
  const { t } = useTranslation()
  const shownFile = useAppStore((state) => state.sessionState?.sessionFile)
  const groups = useMemo(() => groupRecentSessions(sessions), [sessions])
  // Holds only the groups the user has toggled, by key. A group without an entry follows the
  // default.
  const [overrides, setOverrides] = useState<Record<string, boolean>>({})
  // Searches the full list and not the groups, which are cut to a maximum. A shown session that is
  // too old to be listed still opens its group.
  const shown = sessions.find(({ path }) => path === shownFile)
  const shownKey = shown && sessionGroupKey(shown)

  if (groups.length === 0) {
    return (
      <p className="muted small sidebar-empty late">{t('sidebar.recentSessions.emptyNoProject')}</p>
    )
  }
  return groups.map((group) => {
    // The group of the shown session is open by default. Once the user closes it, false is stored,
    // and ?? keeps that false where || would open the group again. If no listed session is shown,
    // shownKey is undefined and untouched groups stay closed.
    const isExpanded = overrides[group.key] ?? group.key === shownKey
    return (
      <ProjectGroup
        key={group.key}
        group={group}
        isExpanded={isExpanded}
        onToggle={() => setOverrides({ ...overrides, [group.key]: !isExpanded })}
      />
    )
  })
}

/**
 * Holds no state: the parent decides whether it is open. The number counts the sessions that the
 * group lists, which is at most twelve, not all that the project has.
 */
function ProjectGroup({
  group: { projectPath, projectName, sessions },
  isExpanded,
  onToggle,
}: {
  group: RecentSessionGroup
  isExpanded: boolean
  onToggle: () => void
}) {
  return (
    <>
      <button
        type="button"
        className="quiet sidebar-item"
        title={projectPath}
        aria-expanded={isExpanded}
        onClick={onToggle}
      >
        <ChevronRight className="disclosure" />
        <Folder />
        <span className="truncate">{projectName}</span>
        <span className="muted small sidebar-count">{sessions.length}</span>
      </button>
      {isExpanded && (
        <div className="sidebar-group">
          {sessions.map((entry) => (
            <SessionRow key={entry.path} entry={entry} />
          ))}
        </div>
      )}
    </>
  )
}
