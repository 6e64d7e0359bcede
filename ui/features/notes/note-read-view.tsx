import { ArrowLeft } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { Note } from '../../../shared/types/sessions'
import { MarkdownRenderer } from '../../chat/markdown/markdown-renderer'
import { useTranslation } from '../../i18n'
import { NoteButtons, NoteTags, ScopeBadge } from './note-card'

export function NoteReadView({
  note,
  scopeLabel,
  onBack,
  ...actions
}: {
  note: Note
  scopeLabel: string
  onBack: () => void
} & ComponentProps<typeof NoteButtons>) {
  const { t } = useTranslation()
  return (
    <article className="page page-list notes" aria-label={note.title}>
      <header className="page-heading notes-header note-read-header">
        <button type="button" className="quiet" title={t('notes.backTitle')} onClick={onBack}>
          <ArrowLeft />
          {t('notes.backButton')}
        </button>
        <h1 className="truncate">{note.title}</h1>
        <ScopeBadge note={note} label={scopeLabel} />
        <div className="note-actions">
          <NoteButtons {...actions} />
        </div>
      </header>
      <NoteTags tags={note.tags} />
      <div className="note-read-body">
        <MarkdownRenderer content={note.body} />
      </div>
    </article>
  )
}
