import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../test/requests'
import { registerNoteHandlers } from './note-handlers'
import { NotesManager } from './notes'

let folder: string
let notes: NotesManager
const file = () => join(folder, 'notes.json')
const note = { title: 't', body: 'b', tags: [], scope: 'global' }

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
  folder = mkdtempSync(join(tmpdir(), 'notes-'))
  notes = new NotesManager(file())
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a note is put in shape and found again after a restart', async () => {
  const created = await notes.create({
    title: ` ${'x'.repeat(130)}`,
    body: ' body ',
    tags: ['#Idea', 'idea', '', 'x', 'y'.repeat(33)],
    scope: ' w1 ',
  })
  expect(created).toMatchObject({
    title: 'x'.repeat(120),
    body: 'body',
    tags: ['idea', 'x'],
    scope: 'w1',
  })
  const updated = await notes.update(created.id, { body: 'new' })
  expect(updated).toEqual({ ...created, body: 'new', updatedAt: updated.updatedAt })
  expect(await new NotesManager(file()).list()).toEqual([updated])
  await notes.remove(created.id)
  expect(await new NotesManager(file()).list()).toEqual([])
})

test.each([
  [{ title: ' ', body: ' ' }, 'Note title is required'],
  [{ body: ' ' }, 'Note body is required'],
  [{ body: 'x'.repeat(20_001) }, 'A note holds at most 20000 characters'],
])('%j is no note', async (fields, message) => {
  await expect(notes.create({ ...note, ...fields })).rejects.toThrow(message)
  expect(readdirSync(folder)).toEqual([])
})

test('the notes of a workspace that is gone are seen everywhere', async () => {
  const scopes = ['w1', 'w2', 'w1']
  await Promise.all(scopes.map((scope) => notes.create({ ...note, scope })))
  await notes.reassignToGlobal('w1')
  const [first, other, last] = await notes.list()
  expect([first, other, last].map((each) => each?.scope)).toEqual(['global', 'w2', 'global'])
  expect(first?.updatedAt).toBe(last?.updatedAt)
})

test('a change that could not be written fails and never happened', async () => {
  const { id } = await notes.create(note)
  rmSync(file())
  mkdirSync(join(file(), 'in the way'), { recursive: true })
  await expect(notes.create(note)).rejects.toThrow('EISDIR')
  await expect(notes.remove(id)).rejects.toThrow()
  expect((await notes.list()).map((each) => each.id)).toEqual([id])
  rmSync(file(), { recursive: true })
  await notes.update(id, { title: 'again' })
  expect(await new NotesManager(file()).list()).toMatchObject([{ id, title: 'again' }])
})

test('what is written into the file by hand shows, and no later change undoes it', async () => {
  await notes.create(note)
  writeFileSync(file(), JSON.stringify({ notes: [{ ...note, id: '1', title: 'by hand' }] }))
  expect(await notes.list()).toMatchObject([{ title: 'by hand' }])
  writeFileSync(file(), '{"notes": [')
  await notes.create(note)
  expect(await new NotesManager(file()).list()).toMatchObject([{ title: 'by hand' }, note])
})

test('a file that is none of ours is kept aside', async () => {
  writeFileSync(file(), '{"notes": [')
  expect(await notes.list()).toEqual([])
  await notes.create(note)
  const aside = readdirSync(folder).find((name) => name.includes('damaged'))
  expect(readFileSync(join(folder, aside ?? ''), 'utf8')).toBe('{"notes": [')
})

test('an entry that is no note hides none of the others, and is kept', async () => {
  const entries = [{ id: '1', body: 'by hand' }, { title: 'x' }, { id: '2', ...note }]
  writeFileSync(file(), JSON.stringify({ notes: entries }))
  expect(await notes.list()).toMatchObject([
    { id: '1', title: 'by hand', tags: [], scope: 'global' },
    { id: '2', title: 't' },
  ])
  await notes.remove('1')
  const aside = readdirSync(folder).find((name) => name.includes('damaged'))
  expect(JSON.parse(readFileSync(join(folder, aside ?? ''), 'utf8')).notes).toEqual(entries)
})

test('the page hears what is wrong with its arguments', async () => {
  registerNoteHandlers(notes)
  const numbers = { ...note, tags: [1, 2] as never }
  const { id } = await request('notes:create', numbers)
  expect(await request('notes:list')).toMatchObject([{ id, tags: ['1', '2'] }])
  const { scope: _, ...incomplete } = note
  await expect(request('notes:create', [] as never)).rejects.toThrow('note must be an object')
  await expect(request('notes:create', incomplete as never)).rejects.toThrow(
    'note.scope must be a string',
  )
  await expect(request('notes:create', { ...note, tags: '' as never })).rejects.toThrow(
    'note.tags must be an array',
  )
  await expect(request('notes:update', id, [] as never)).rejects.toThrow('patch must be an object')
  await expect(request('notes:update', id, { title: null as never })).rejects.toThrow(
    'note.title must be a string',
  )
  await expect(request('notes:update', 'x', {})).rejects.toThrow('Note not found: x')
})
