import { Pencil, Tag, Trash2 } from 'lucide-react'
import type { Ref } from 'react'
import type { Note } from '../../../shared/types/sessions'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { GLOBAL_SCOPE } from '../../model/notes/find-notes'

interface NoteActions {
  onInsert: () => void
  onEdit: () => void
  onDelete: () => void
}

export function NoteCard({
  note,
  scopeLabel,
  onRead,
  buttonRef,
  ...actions
}: {
  note: Note
  scopeLabel: string
  onRead: () => void
  buttonRef: Ref<HTMLButtonElement>
} & NoteActions) {
  const { t } = useTranslation()
  return (
    <li className="card note-card">
      <button
        ref={buttonRef}
        type="button"
        className="quiet"
        title={t('notes.viewNoteTitle')}
        onClick={onRead}
      >
        <span className="note-card-title">
          <strong className="truncate">{note.title}</strong>
          <ScopeBadge note={note} label={scopeLabel} />
        </span>
        <span className="note-card-body muted">{note.body.replace(/\n\s*\n/g, '\n')}</span>
        <NoteTags tags={note.tags} />
      </button>
      <div className="note-actions">
        <NoteButtons {...actions} />
      </div>
    </li>
  )
}

export function ScopeBadge({ note, label }: { note: Note; label: string }) {
  return (
    <span className={`badge truncate ${note.scope === GLOBAL_SCOPE ? '' : 'note-scope-own'}`}>
      {label}
    </span>
  )
}

export function NoteTags({ tags }: { tags: string[] }) {
  if (tags.length === 0) return null
  return (
    <span className="note-tags muted small">
      <Tag />
      {tags.map((tag) => (
        <span key={tag}>{tag}</span>
      ))}
    </span>
  )
}

export function NoteButtons({ onInsert, onEdit, onDelete }: NoteActions) {
  const { t } = useTranslation()
  return (
    <>
      <button type="button" title={t('notes.insertIntoChatTitle')} onClick={onInsert}>
        {t('notes.insertButton')}
      </button>
      <IconButton title={t('notes.editNoteTitle')} onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton title={t('notes.deleteNoteTitle')} onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </>
  )
}
