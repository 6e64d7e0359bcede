/*
 * Shows the archived sessions as a sidebar section that folds out. The heading counts the sessions
 * even while it is closed, but the rows are created only when it is open.
 */
import { Archive, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { useTranslation } from '../../i18n'
import { SessionRow } from './session-row'

export function ArchivedSessions({ sessions }: { sessions: SessionListEntry[] }) {
  const { t } = useTranslation()
  // Kept in the component alone, so the section starts closed whenever it is mounted anew.
  const [isOpen, setOpen] = useState(false)
  return (
    <section className="sidebar-section sidebar-archived">
      <button
        type="button"
        className="quiet sidebar-item"
        title={t(isOpen ? 'sidebar.archived.collapseTitle' : 'sidebar.archived.expandTitle')}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight className="disclosure" />
        <Archive />
        <span className="truncate">
          {t('sidebar.archived.heading', { count: sessions.length })}
        </span>
      </button>
      {isOpen && (
        <div className="sidebar-scroller">
          {sessions.map((entry) => (
            <SessionRow key={entry.path} entry={entry} />
          ))}
        </div>
      )}
    </section>
  )
}
