import { randomUUID } from 'node:crypto'
import { t } from '../../../shared/i18n'
import { inTurn } from '../../../shared/in-turn'
import { cutText } from '../../../shared/text/cut-text'
import type { Note, NoteInput } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { isString, isStringArray } from '../../base/arguments'
import { getGuiDataPath } from '../../base/data-dir'
import { JsonFile } from '../../base/json-file'
import { normalizeTags } from '../tags/tag-names'

const NOTES_FILE_NAME = 'notes.json'
const GLOBAL_SCOPE = 'global'
const MAX_TITLE_LENGTH = 120
const MAX_BODY_LENGTH = 20_000

class NoteNotFoundError extends Error {
  constructor(readonly id: string) {
    super(t('errors.notes.notFound', { id }))
    this.name = 'NoteNotFoundError'
  }
}

class NoteValidationError extends Error {
  override name = 'NoteValidationError'
}

/** The user's notes, in the order they were made. A change counts once it is written. */
export class NotesManager {
  private readonly file: JsonFile
  private notes: Note[] = []
  /** So that none is made to a list that another one replaces. */
  private readonly inTurn = inTurn()

  constructor(path = getGuiDataPath(NOTES_FILE_NAME)) {
    this.file = new JsonFile(path, 'Failed to save notes')
  }

  list(): Promise<Note[]> {
    return this.change(async (notes) => notes)
  }

  create(input: NoteInput): Promise<Note> {
    return this.change(async (notes) => {
      const now = Date.now()
      const note = { id: randomUUID(), ...normalizeNote(input), createdAt: now, updatedAt: now }
      await this.store([...notes, note])
      return note
    })
  }

  update(id: string, patch: Partial<NoteInput>): Promise<Note> {
    return this.change(async (notes) => {
      const place = placeOf(notes, id)
      const old = notes[place]!
      const note = { ...old, ...normalizeNote({ ...old, ...patch }), updatedAt: Date.now() }
      await this.store(notes.with(place, note))
      return note
    })
  }

  remove(id: string): Promise<void> {
    return this.change((notes) => this.store(notes.toSpliced(placeOf(notes, id), 1)))
  }

  /** For a workspace that is gone: its notes are seen everywhere. */
  reassignToGlobal(workspaceId: string): Promise<void> {
    return this.change(async (notes) => {
      if (notes.every(({ scope }) => scope !== workspaceId)) return
      const updatedAt = Date.now()
      await this.store(
        notes.map((note) =>
          note.scope === workspaceId ? { ...note, scope: GLOBAL_SCOPE, updatedAt } : note,
        ),
      )
    })
  }

  private change<Result>(make: (notes: Note[]) => Promise<Result>): Promise<Result> {
    return this.inTurn(async () => structuredClone(await make(await this.load())))
  }

  private async store(notes: Note[]): Promise<void> {
    await this.file.replace({ notes }, 2)
    this.notes = notes
  }

  /** Each time anew: the user edits the file by hand as well. One caught half written changes nothing. */
  private async load(): Promise<Note[]> {
    const stored = await this.file.read(isNotesFile, ({ notes }) =>
      notes.every((entry) => noteFrom(entry) !== null),
    )
    if (stored) this.notes = stored.notes.flatMap((entry) => noteFrom(entry) ?? [])
    return this.notes
  }
}

function isNotesFile(value: unknown): value is { notes: unknown[] } {
  return isRecord(value) && Array.isArray(value.notes)
}

/** What lacks something, since somebody wrote it by hand, is a note all the same if it has a text. */
function noteFrom(value: unknown): Note | null {
  if (!isRecord(value) || !isString(value.id) || !isString(value.body)) return null
  const { id, body, title, scope, tags, createdAt, updatedAt } = value
  const time = (stamp: unknown) => (typeof stamp === 'number' ? stamp : 0)
  return {
    id,
    title: isString(title) ? title : cutText(body.trim(), MAX_TITLE_LENGTH),
    body,
    tags: isStringArray(tags) ? tags : [],
    scope: isString(scope) ? scope : GLOBAL_SCOPE,
    createdAt: time(createdAt),
    updatedAt: time(updatedAt),
  }
}

function placeOf(notes: Note[], id: string): number {
  const place = notes.findIndex((note) => note.id === id)
  if (place < 0) throw new NoteNotFoundError(id)
  return place
}

function normalizeNote({ title, body, scope, tags }: NoteInput): NoteInput {
  const [trimmedTitle, trimmedBody] = [title.trim(), body.trim()]
  if (!trimmedTitle) throw new NoteValidationError(t('errors.notes.titleRequired'))
  if (!trimmedBody) throw new NoteValidationError(t('errors.notes.bodyRequired'))
  if (trimmedBody.length > MAX_BODY_LENGTH) {
    throw new NoteValidationError(t('errors.notes.bodyTooLong', { limit: MAX_BODY_LENGTH }))
  }
  return {
    title: cutText(trimmedTitle, MAX_TITLE_LENGTH),
    body: trimmedBody,
    tags: normalizeTags(tags),
    scope: scope.trim() || GLOBAL_SCOPE,
  }
}
