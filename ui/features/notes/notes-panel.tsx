import '../../controls/page.css'
import './notes.css'
import { Plus, StickyNote } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import type { Note, NoteInput } from '../../../shared/types/sessions'
import { SearchField } from '../../controls/search-field'
import { type Translate, useTranslation } from '../../i18n'
import { findNotes, GLOBAL_SCOPE, notesOf } from '../../model/notes/find-notes'
import { useAppStore } from '../../store'
import { newNote } from '../../store/views/notes'
import { NoteCard } from './note-card'
import { NoteForm } from './note-form'
import { NoteReadView } from './note-read-view'

/** Texts that the user keeps to prompt with again. */
export function NotesPanel() {
  const { t } = useTranslation()
  const notes = useAppStore((state) => state.notes)
  const workspace = useAppStore((state) => state.activeWorkspace)
  const draft = useAppStore((state) => state.noteDraft)
  const [query, setQuery] = useState('')
  const [readId, setReadId] = useState<string | null>(null)
  /** Its card gets the focus back. */
  const leftId = useRef<string | null>(null)
  const ownNotes = useMemo(() => notesOf(notes, workspace?.id), [notes, workspace?.id])
  const found = useMemo(() => findNotes(ownNotes, query), [ownNotes, query])
  const read = ownNotes.find(({ id }) => id === readId)
  useEffect(() => {
    // Once the list is there: a card that a search brings back later must not take the keys.
    if (!draft && !read) leftId.current = null
  })
  const { clearNoteDraft, deleteNote, insertPrompt, saveNote, updateNote, writeNote } =
    useAppStore.getState()

  function edit(note: Note) {
    setReadId(null)
    const { id: noteId, title, body, tags, scope } = note
    writeNote({ noteId, title, body, tags: tags.join(' '), scope })
  }

  if (draft) {
    const close = () => {
      leftId.current = draft.noteId
      clearNoteDraft()
    }
    const save = async (input: NoteInput) => {
      await (draft.noteId ? updateNote(draft.noteId, input) : saveNote(input))
      close()
    }
    return (
      <NoteForm
        draft={draft}
        onChange={writeNote}
        workspaceId={workspace?.id ?? null}
        workspaceName={workspace?.name ?? null}
        onSubmit={save}
        onCancel={close}
      />
    )
  }

  const scopeLabel = ({ scope }: Note) => labelOfScope(t, scope, workspace)
  if (read) {
    return (
      <NoteReadView
        note={read}
        scopeLabel={scopeLabel(read)}
        onBack={() => {
          leftId.current = read.id
          setReadId(null)
        }}
        onInsert={() => insertPrompt(read.body)}
        onEdit={() => edit(read)}
        onDelete={() => deleteNote(read.id).catch(keepNote)}
      />
    )
  }

  return (
    <section className="page page-list notes" aria-label={t('notes.title')}>
      <header className="page-heading notes-header">
        <StickyNote />
        <h1>{t('notes.title')}</h1>
        <button type="button" className="primary" onClick={() => writeNote(newNote())}>
          <Plus />
          {t('notes.newNoteButton')}
        </button>
      </header>
      <SearchField placeholder={t('notes.searchPlaceholder')} query={query} onQuery={setQuery} />
      {found.length === 0 ? (
        <p className="notes-empty muted">
          {t(query.trim() ? 'notes.empty.noMatch' : 'notes.empty.noneYet')}
        </p>
      ) : (
        <ul className="notes-list">
          {found.map((note) => (
            <NoteCard
              key={note.id}
              note={note}
              scopeLabel={scopeLabel(note)}
              buttonRef={(button) => {
                if (leftId.current === note.id) button?.focus()
              }}
              onRead={() => setReadId(note.id)}
              onInsert={() => insertPrompt(note.body)}
              onEdit={() => edit(note)}
              onDelete={() => deleteNote(note.id).catch(keepNote)}
            />
          ))}
        </ul>
      )}
    </section>
  )
}

/** A note that could not be deleted stays where it is, which says enough. */
const keepNote = () => {}

function labelOfScope(
  t: Translate,
  scope: string,
  workspace: { id: string; name: string } | null,
): string {
  if (scope === GLOBAL_SCOPE) return t('common.global')
  if (scope !== workspace?.id) return t('notes.scope.other')
  return workspace.name || t('notes.scope.workspaceFallback')
}
