import { Clock, Trash2 } from 'lucide-react'
import { type MouseEvent, useRef, useState } from 'react'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { useContextMenu } from '../../controls/context-menu'
import { useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { RichText } from '../../rich-text'
import { useAppStore } from '../../store'
import { EntryMenu } from './entry-menu'
import { EntryTags } from './entry-tags'
import { getSessionEngineLabel, getSessionTitle } from './labels'
import { showRunsOf, useRuntimeOf } from './listed-session'
import { SessionRuntimeIndicator } from './runtime-indicator'
import { buildSessionContextMenu } from './session-menu'
import { formatShortRelativeTime } from './short-relative-time'
import { StillWorking } from './still-working'

export function SessionEntry({
  session,
  isActive,
  showEngineTag,
  onSelect,
}: {
  session: SessionListEntry
  isActive: boolean
  /** The list holds sessions of both agents. */
  showEngineTag: boolean
  onSelect: () => void
}) {
  const { t, language } = useTranslation()
  const { sessionId } = session
  const isArchived = useAppStore((state) => sessionId in state.archivedSessions)
  const runtime = useRuntimeOf(session)
  const { archiveSession, unarchiveSession, deleteSession } = useAppStore.getState()
  const [isDeleting, setDeleting] = useState(false)
  const { isBusy, run } = useBusy()
  const title = useRef<HTMLButtonElement>(null)
  const menu = useContextMenu()
  const engine = showEngineTag ? getSessionEngineLabel(session) : null
  const showRuns = showRunsOf(session)

  const showMenu = (event: MouseEvent) =>
    menu.show(
      event,
      buildSessionContextMenu(session, isArchived, {
        onOpen: onSelect,
        onRuns: showRuns,
        onArchive: archiveSession,
        onUnarchive: unarchiveSession,
        onDelete: () => setDeleting(true),
      }),
    )

  // Beside the title, everything that isn't a control of its own opens the session too.
  function openFromRow({ target }: MouseEvent) {
    if (!(target as Element).closest('button, input, .session-delete')) onSelect()
  }

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the title is the button for the keyboard
    <li
      className={`session-entry${isArchived && !isActive ? ' session-entry-archived' : ''}`}
      inert={isBusy}
      aria-current={isActive ? 'true' : undefined}
      onClick={openFromRow}
      onContextMenu={showMenu}
    >
      <Clock className="session-entry-clock" />
      <div className="session-entry-text">
        <button ref={title} type="button" className="session-entry-open" onClick={onSelect}>
          <span className="truncate">
            {getSessionTitle(session.name, sessionId, session.preview)}
          </span>
        </button>
        <EntryTags sessionId={sessionId} canAdd={!isDeleting} />
      </div>
      {engine && (
        <span className="badge" title={t('sessions.engineSession', { engine })}>
          {engine}
        </span>
      )}
      <span className="muted small">
        {formatShortRelativeTime(session.lastModified, t, language)}
      </span>
      {isArchived && <span className="badge">{t('sessions.archivedBadge')}</span>}
      {isActive && <span className="badge info">{t('sessions.activeBadge')}</span>}
      {runtime && <SessionRuntimeIndicator runtime={runtime} />}
      <EntryMenu
        isArchived={isArchived}
        onRuns={showRuns}
        onToggleArchived={() =>
          void run(isArchived ? unarchiveSession(sessionId) : archiveSession(sessionId))
        }
        onDelete={() => setDeleting(true)}
      />
      {isDeleting && (
        <DeleteStrip
          runtimeId={runtime?.runtimeId}
          onCancel={() => {
            setDeleting(false)
            title.current?.focus()
          }}
          onDelete={async () => {
            title.current?.focus()
            await run(deleteSession(session))
            setDeleting(false)
          }}
        />
      )}
      {menu.ContextMenuComponent}
    </li>
  )
}

function DeleteStrip({
  runtimeId,
  onCancel,
  onDelete,
}: {
  runtimeId: string | undefined
  onCancel: () => void
  onDelete: () => void
}) {
  const { t } = useTranslation()
  return (
    <div className="notice error session-delete">
      <Trash2 />
      {runtimeId && <StillWorking runtimeIds={[runtimeId]} />}
      <p>
        <RichText text="sessions.deleteConfirm.message" elements={{ code: <code /> }} />
      </p>
      {/* biome-ignore lint/a11y/noAutofocus: answers the menu entry that was just chosen */}
      <button type="button" autoFocus onClick={onCancel}>
        {t('common.cancel')}
      </button>
      <button type="button" className="danger" onClick={onDelete}>
        {t('common.delete')}
      </button>
    </div>
  )
}
