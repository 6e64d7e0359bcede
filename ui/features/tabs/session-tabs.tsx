import { useMemo, useState } from 'react'
import { pathsEqual } from '../../../shared/paths'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { sessionTabs } from '../../store/sessions/tabs'
import { getSessionTitle } from '../sessions/labels'
import { SessionRuntimeIndicator } from '../sessions/runtime-indicator'
import { Tab } from './tab'
import { TabStrip } from './tab-strip'

/** The open sessions of the active workspace, newest first. */
export function SessionTabs() {
  const { t } = useTranslation()
  const runtimes = useAppStore((state) => state.sessionRuntimes)
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const tabs = sessionTabs(runtimes, workspaceId)
  if (tabs.length === 0) return null
  return (
    <nav className="tabs-row session-tabs" aria-label={t('workspaceTabs.sessions')}>
      <span className="muted small">{t('workspaceTabs.sessions')}</span>
      <TabStrip>
        {tabs.map((runtime) => (
          <SessionTab key={runtime.runtimeId} runtime={runtime} />
        ))}
      </TabStrip>
    </nav>
  )
}

function SessionTab({ runtime }: { runtime: SessionRuntimeInfo }) {
  const { t } = useTranslation()
  const { runtimeId } = runtime
  const path = runtime.sessionPath!
  const isCurrent = useAppStore(
    (state) => state.activeSessionRuntimeId === runtimeId || runtime.active,
  )
  const sessions = useAppStore((state) => state.sessionList)
  const listed = useMemo(
    () => sessions.find((session) => pathsEqual(session.path, path)),
    [sessions, path],
  )
  // Only the newest sessions are listed; a tab keeps its title when others take their places.
  const [known, setKnown] = useState(listed)
  if (listed && listed !== known) setKnown(listed)
  const entry = listed ?? (known?.path === path ? known : undefined)
  const close = t('workspaceTabs.closeSessionTab')
  return (
    <Tab
      title={path}
      isCurrent={isCurrent}
      onOpen={() => {
        const { setCurrentView, switchSession, activeWorkspace } = useAppStore.getState()
        setCurrentView('chat')
        void switchSession(path, activeWorkspace?.path)
      }}
      onClose={() => void useAppStore.getState().closeSessionTab(runtimeId)}
      closeButton={{ title: close, label: close }}
    >
      <SessionRuntimeIndicator runtime={runtime} />
      <span className="truncate">
        {entry
          ? getSessionTitle(entry.name, entry.sessionId, entry.preview)
          : t('workspaceTabs.newSessionFallback')}
      </span>
    </Tab>
  )
}
