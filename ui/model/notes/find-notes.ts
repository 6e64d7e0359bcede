import { foldText } from '../../../shared/text/fold-text'
import type { Note } from '../../../shared/types/sessions'

export const GLOBAL_SCOPE = 'global'

/** Those that apply where the user works. */
export const notesOf = (notes: Note[], workspaceId: string | undefined): Note[] =>
  notes.filter(({ scope }) => scope === GLOBAL_SCOPE || scope === workspaceId)

/** The notes that hold the text, the last changed first. */
export function findNotes(notes: Note[], typed: string): Note[] {
  const query = foldText(typed.trim())
  return notes
    .filter(({ title, body, tags }) =>
      [title, body, ...tags].some((text) => foldText(text).includes(query)),
    )
    .sort((a, b) => b.updatedAt - a.updatedAt)
}

export function parseTags(text: string): string[] {
  const tags = text.split(/[\s,]+/).map((tag) => tag.toLowerCase().replace(/^#/, ''))
  return [...new Set(tags.filter(Boolean))]
}
