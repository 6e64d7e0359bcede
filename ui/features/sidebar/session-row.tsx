import { Clock, Workflow } from 'lucide-react'
import { createContext, type MouseEvent, memo, use, useRef, useState } from 'react'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { useContextMenu } from '../../controls/context-menu'
import { IconButton } from '../../controls/icon-button'
import { NameField } from '../../controls/name-field'
import { RelativeTime } from '../../controls/relative-time-label'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { getSessionEngineLabel, getSessionRowLabels } from '../sessions/labels'
import { showRunsOf, useRuntimeOf } from '../sessions/listed-session'
import { SessionRuntimeIndicator } from '../sessions/runtime-indicator'
import { buildSessionContextMenu } from '../sessions/session-menu'

/** Whether the list holds sessions of both agents, so that each row names its own. */
export const ShowsEngines = createContext(false)

export const SessionRow = memo(function SessionRow({ entry }: { entry: SessionListEntry }) {
  const { t } = useTranslation()
  const { path, sessionId } = entry
  const runtime = useRuntimeOf(entry)
  const isShown = useAppStore((state) => state.sessionState?.sessionFile === path)
  const isActive = useAppStore(
    (state) => isShown || (runtime && runtime.runtimeId === state.activeSessionRuntimeId),
  )
  const isArchived = useAppStore((state) => sessionId in state.archivedSessions)
  const [isRenaming, setRenaming] = useState(false)
  const wasActive = useRef(false)
  // Another session came to the front: the agent that would take the name is gone from the chat.
  if (isRenaming && !isActive) setRenaming(false)
  const menu = useContextMenu()
  const engine = use(ShowsEngines) ? getSessionEngineLabel(entry) : null
  const showRuns = showRunsOf(entry)

  if (isActive && isRenaming) {
    return (
      <div className="session-rename">
        <Clock className="session-clock" />
        <NameField
          name={useAppStore.getState().sessionState?.sessionName ?? ''}
          placeholder={t('sidebar.sessionNamePlaceholder')}
          onSave={(name) => {
            setRenaming(false)
            void useAppStore.getState().setSessionName(name)
          }}
          onCancel={() => setRenaming(false)}
        />
      </div>
    )
  }

  function showMenu(event: MouseEvent) {
    const { openSessionItem, archiveSession, unarchiveSession, deleteSession } =
      useAppStore.getState()
    const items = buildSessionContextMenu(entry, isArchived, {
      onOpen: openSessionItem,
      onArchive: archiveSession,
      onUnarchive: unarchiveSession,
      onDelete: deleteSession,
      onRuns: showRuns,
      // The name goes to the agent of the session on screen.
      onRename: isShown ? () => setRenaming(true) : undefined,
    })
    menu.show(event, items)
  }

  const { title } = getSessionRowLabels(entry)
  return (
    <div className="session-row">
      <button
        type="button"
        className="quiet"
        title={t(
          isActive ? 'sidebar.sessionRow.tooltipActive' : 'sidebar.sessionRow.tooltipInactive',
          { title },
        )}
        aria-current={isActive ? 'true' : undefined}
        onClick={({ detail }) => {
          if (detail < 2) wasActive.current = isActive === true
          void useAppStore.getState().openSessionItem(entry)
        }}
        // Whoever opens a session by a double click would write the next prompt into its name.
        onDoubleClick={() => wasActive.current && setRenaming(true)}
        onContextMenu={showMenu}
      >
        <Clock className="session-clock" />
        <span className="session-labels">
          <span className="truncate">{title}</span>
          <span className="truncate muted">
            {engine && `${engine} · `}
            <RelativeTime timestamp={entry.lastModified} />
          </span>
        </span>
        {runtime && <SessionRuntimeIndicator runtime={runtime} />}
      </button>
      <IconButton
        title={t('sidebar.workflowRunsForSession')}
        className="on-hover"
        onClick={showRuns}
      >
        <Workflow />
      </IconButton>
      {menu.ContextMenuComponent}
    </div>
  )
})
