import type { Note, NoteInput } from '../../../shared/types/sessions'
import { GLOBAL_SCOPE } from '../../model/notes/find-notes'
import type { Slice } from '../store'

/** A note as it is being written. */
export interface NoteDraft {
  /** The note that it changes; null for a new one. */
  noteId: string | null
  title: string
  body: string
  tags: string
  scope: string
}

export interface NotesSlice {
  notes: Note[]
  /** Waits for the user, also while another view is shown. */
  noteDraft: NoteDraft | null
  /** A note that is being written goes on with the text. */
  startNoteFromText: (text: string) => void
  writeNote: (draft: NoteDraft) => void
  clearNoteDraft: () => void
  loadNotes: () => Promise<void>
  /** Main has made the notes of a workspace that is gone global. */
  followRemovedWorkspace: (workspaceId: string) => Promise<void>
  saveNote: (input: NoteInput) => Promise<void>
  updateNote: (id: string, patch: Partial<NoteInput>) => Promise<void>
  deleteNote: (id: string) => Promise<void>
}

export const createNotesSlice: Slice<NotesSlice> = (set, get) => ({
  notes: [],
  noteDraft: null,
  startNoteFromText: (text) =>
    set(({ noteDraft }) => ({
      noteDraft: noteDraft ? { ...noteDraft, body: appended(noteDraft.body, text) } : newNote(text),
      notePickerOpen: false,
      currentView: 'notes',
    })),
  writeNote: (noteDraft) => set({ noteDraft }),
  clearNoteDraft: () => set({ noteDraft: null }),
  loadNotes: async () => {
    try {
      set({ notes: await window.vellDesktop.notes.list() })
    } catch {
      // The notes known before stay shown.
    }
  },
  followRemovedWorkspace: (workspaceId) => {
    const { noteDraft } = get()
    if (noteDraft?.scope === workspaceId) {
      set({ noteDraft: { ...noteDraft, scope: GLOBAL_SCOPE } })
    }
    return get().loadNotes()
  },
  saveNote: async (input) => {
    const created = await window.vellDesktop.notes.create(input)
    set(({ notes }) => ({ notes: [...notes, created] }))
  },
  updateNote: async (id, patch) => {
    const updated = await window.vellDesktop.notes.update(id, patch)
    set(({ notes }) => ({ notes: notes.map((note) => (note.id === id ? updated : note)) }))
  },
  deleteNote: async (id) => {
    await window.vellDesktop.notes.remove(id)
    set(({ notes }) => ({ notes: notes.filter((note) => note.id !== id) }))
  },
})

const appended = (body: string, text: string) =>
  body.trim() ? `${body.trimEnd()}\n\n${text}` : text

export const newNote = (body = ''): NoteDraft => ({
  noteId: null,
  title: '',
  body,
  tags: '',
  scope: GLOBAL_SCOPE,
})
