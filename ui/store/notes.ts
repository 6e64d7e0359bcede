import type { Note, NoteInput } from '../../shared/types/sessions'
import type { Slice } from './store'

export interface NotesSlice {
  notes: Note[]
  /** The text that a new note starts with. */
  noteDraft: string | null
  startNoteFromText: (text: string) => void
  clearNoteDraft: () => void
  loadNotes: () => Promise<void>
  saveNote: (input: NoteInput) => Promise<void>
  updateNote: (id: string, patch: Partial<NoteInput>) => Promise<void>
  deleteNote: (id: string) => Promise<void>
}

export const createNotesSlice: Slice<NotesSlice> = (set) => ({
  notes: [],
  noteDraft: null,
  startNoteFromText: (text) =>
    set({ noteDraft: text, notePickerOpen: false, currentView: 'notes' }),
  clearNoteDraft: () => set({ noteDraft: null }),
  loadNotes: async () => {
    try {
      set({ notes: await window.vellDesktop.notes.list() })
    } catch {
      // The notes known before stay shown.
    }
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
