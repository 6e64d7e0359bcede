import '../../controls/page.css'
import './session-panel.css'
import { Archive, ChevronRight, Folder, FolderOpen, Plus, RefreshCw } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { pathsEqual } from '../../../shared/paths'
import { beginSession } from '../../commands/moves'
import { SearchField } from '../../controls/search-field'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { findSessions, groupSessions, type SessionGroup } from './find-sessions'
import { hasMixedSessionEngines } from './labels'
import { SessionEntry } from './session-entry'
import { formatShortRelativeTime } from './short-relative-time'

const NONE_COLLAPSED: string[] = []

/** The stored sessions of both agents, by project. */
export function SessionPanel() {
  const sessions = useAppStore((state) => state.sessionList)
  const archived = useAppStore((state) => state.archivedSessions)
  const showArchived = useAppStore((state) => state.showArchived)
  const scope = useAppStore((state) => state.sessionsScope)
  const workspacePath = useAppStore((state) => state.activeWorkspace?.path ?? null)
  const ensureAutoTags = useAppStore((state) => state.ensureAutoTags)
  const [query, setQuery] = useState('')

  useEffect(() => {
    const candidates = sessions.map(({ sessionId, path }) => ({ sessionId, path }))
    if (candidates.length > 0) void ensureAutoTags(candidates)
  }, [sessions, ensureAutoTags])

  const groups = useMemo(
    () =>
      groupSessions(sessions, {
        hidden: showArchived ? null : archived,
        onlyIn: scope === 'current' ? workspacePath : undefined,
      }),
    [sessions, archived, showArchived, scope, workspacePath],
  )
  const found = useMemo(() => findSessions(groups, query), [groups, query])
  const showEngines = useMemo(() => hasMixedSessionEngines(sessions), [sessions])

  return (
    <section className="page page-list sessions">
      <Header groups={groups} />
      <Filters query={query} onQuery={setQuery} />
      <CurrentWorkspace />
      {found.length === 0 ? (
        <Empty isSearch={query !== ''} />
      ) : (
        <div className="sessions-list">
          {found.map((group) => (
            <Group
              key={group.key}
              group={group}
              isSearch={query.trim() !== ''}
              showEngines={showEngines}
            />
          ))}
        </div>
      )}
    </section>
  )
}

function Header({ groups }: { groups: SessionGroup[] }) {
  const { t } = useTranslation()
  const { refreshSessionList } = useAppStore.getState()
  const sessionCount = groups.reduce((count, { sessions }) => count + sessions.length, 0)
  return (
    <header className="page-heading sessions-header">
      <FolderOpen />
      <h1>{t('sessions.title')}</h1>
      <span className="badge">
        {t('sessions.header.sessionCount', { count: sessionCount })}
        {' · '}
        {t('sessions.header.projectCount', { count: groups.length })}
      </span>
      <button
        type="button"
        title={t('common.refresh')}
        aria-label={t('common.refresh')}
        onClick={() => void refreshSessionList()}
      >
        <RefreshCw />
        <span>{t('common.refresh')}</span>
      </button>
      <button
        type="button"
        className="primary"
        onClick={() => void beginSession(useAppStore.getState())}
      >
        <Plus />
        {t('common.newSession')}
      </button>
    </header>
  )
}

function Filters({ query, onQuery }: { query: string; onQuery: (query: string) => void }) {
  const { t } = useTranslation()
  const scope = useAppStore((state) => state.sessionsScope)
  const showArchived = useAppStore((state) => state.showArchived)
  const sessions = useAppStore((state) => state.sessionList)
  const archived = useAppStore((state) => state.archivedSessions)
  const archivedCount = useMemo(
    () => sessions.filter(({ sessionId }) => sessionId in archived).length,
    [sessions, archived],
  )
  const { setSessionsScope, toggleShowArchived } = useAppStore.getState()
  const isAll = scope === 'all'
  return (
    <div className="sessions-filters">
      <SearchField placeholder={t('sessions.searchPlaceholder')} query={query} onQuery={onQuery} />
      <button
        type="button"
        className={isAll ? 'sessions-scope-all' : undefined}
        title={t(
          isAll
            ? 'sessions.scopeToggle.showCurrentProjectOnly'
            : 'sessions.scopeToggle.showEveryProject',
        )}
        aria-pressed={!isAll}
        onClick={() => setSessionsScope(isAll ? 'current' : 'all')}
      >
        {t(isAll ? 'sessions.scopeToggle.allSessions' : 'sessions.scopeToggle.currentOnly')}
      </button>
      <button
        type="button"
        className={showArchived ? 'sessions-with-archived' : undefined}
        title={t(
          showArchived ? 'sessions.archivedToggle.hideTitle' : 'sessions.archivedToggle.showTitle',
        )}
        onClick={toggleShowArchived}
      >
        <Archive />
        {showArchived
          ? t('sessions.archivedToggle.hidingNone')
          : t('sidebar.archived.heading', { count: archivedCount })}
      </button>
    </div>
  )
}

function CurrentWorkspace() {
  const { t } = useTranslation()
  const workspace = useAppStore((state) => state.activeWorkspace)
  if (!workspace) return null
  const { name, path } = workspace
  return (
    <p className="sessions-workspace muted small">
      <span>{t('sessions.currentWorkspaceLabel')}</span>
      <strong className="truncate" title={name}>
        {name}
      </strong>
      <span className="truncate" title={path}>
        {path}
      </span>
    </p>
  )
}

function Empty({ isSearch }: { isSearch: boolean }) {
  const { t } = useTranslation()
  const scope = useAppStore((state) => state.sessionsScope)
  const hasWorkspace = useAppStore((state) => state.activeWorkspace !== null)
  const reason = () => {
    if (isSearch) return 'sessions.empty.noMatch'
    if (scope === 'all') return 'sessions.empty.noneYet'
    return hasWorkspace ? 'sessions.empty.noneInProject' : 'sessions.empty.openProjectToSee'
  }
  return (
    <div className="sessions-empty muted">
      <FolderOpen />
      <p>{t(reason())}</p>
      {!isSearch && scope === 'all' && (
        <button
          type="button"
          className="link"
          onClick={() => void beginSession(useAppStore.getState())}
        >
          {t('sessions.empty.createFirst')}
        </button>
      )}
    </div>
  )
}

function Group({
  group: { key, sessions },
  isSearch,
  showEngines,
}: {
  group: SessionGroup
  isSearch: boolean
  showEngines: boolean
}) {
  const canCollapse = useAppStore((state) => state.sessionsScope === 'all')
  const collapsed = useAppStore((state) => state.settings?.collapsedSessionGroups ?? NONE_COLLAPSED)
  const isCurrent = useAppStore(
    ({ activeWorkspace }) => activeWorkspace !== null && pathsEqual(activeWorkspace.path, key),
  )
  const openFile = useAppStore((state) => state.sessionState?.sessionFile)
  const openTabFile = useAppStore(
    (state) => state.sessionRuntimes[state.activeSessionRuntimeId ?? '']?.sessionPath,
  )
  const { toggleSessionGroupCollapsed, openSessionItem } = useAppStore.getState()
  const isExpanded = !canCollapse || isSearch || !collapsed.includes(key)
  const header = <GroupHeader path={key} sessions={sessions} isCurrent={isCurrent} />
  return (
    <section className={`sessions-group${isCurrent ? ' sessions-group-current' : ''}`}>
      {canCollapse ? (
        <button
          type="button"
          className="quiet sessions-group-header"
          aria-expanded={isExpanded}
          onClick={() => toggleSessionGroupCollapsed(key).catch(() => {})}
        >
          <ChevronRight className="disclosure" />
          {header}
        </button>
      ) : (
        <div className="sessions-group-header">{header}</div>
      )}
      {isExpanded && (
        <ul>
          {sessions.map((session) => (
            <SessionEntry
              key={session.path}
              session={session}
              isActive={session.path === openFile || session.path === openTabFile}
              showEngineTag={showEngines}
              onSelect={() => void openSessionItem(session)}
            />
          ))}
        </ul>
      )}
    </section>
  )
}

function GroupHeader({
  path,
  sessions,
  isCurrent,
}: {
  path: string
  sessions: SessionGroup['sessions']
  isCurrent: boolean
}) {
  const { t, language } = useTranslation()
  const newest = sessions[0]!
  return (
    <>
      <Folder />
      <span className="sessions-group-names">
        <span>
          <strong className="truncate">{newest.projectName || t('sessions.unknownProject')}</strong>
          {isCurrent && <span className="badge info">{t('sessions.currentProjectBadge')}</span>}
          <span className="badge">{sessions.length}</span>
        </span>
        <span className="truncate muted small" title={path}>
          {path}
        </span>
      </span>
      <span className="muted small">
        {formatShortRelativeTime(newest.lastModified, t, language)}
      </span>
    </>
  )
}
