import type { NoteInput } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { check, isString, parseStringArray } from '../../base/arguments'
import { handle } from '../../base/handle'
import type { NotesManager } from './notes'

const TEXT_FIELDS = ['title', 'body', 'scope'] as const

function parseNote(value: unknown, name: string): Partial<NoteInput> {
  check(isRecord(value), `${name} must be an object`)
  const fields: Partial<NoteInput> = {}
  for (const field of TEXT_FIELDS) {
    const text = value[field]
    if (text === undefined) continue
    check(isString(text), `note.${field} must be a string`)
    fields[field] = text
  }
  if (value.tags !== undefined) fields.tags = parseStringArray(value.tags, 'note.tags')
  return fields
}

function parseNewNote(value: unknown): NoteInput {
  check(isRecord(value), 'note must be an object')
  // A new note lacks nothing: what is missing has the wrong type.
  const { title = null, body = null, scope = null, tags = null } = value
  return parseNote({ title, body, scope, tags }, 'note') as NoteInput
}

export function registerNoteHandlers(notes: NotesManager): void {
  handle('notes:list', () => notes.list())
  handle('notes:create', (input) => notes.create(parseNewNote(input)))
  handle('notes:update', (id, patch) => {
    check(isString(id), 'id must be a string')
    return notes.update(id, parseNote(patch, 'patch'))
  })
  handle('notes:remove', (id) => {
    check(isString(id), 'id must be a string')
    return notes.remove(id)
  })
}
