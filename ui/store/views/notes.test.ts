import { expect, test } from 'vitest'
import type { Note } from '../../../shared/types/sessions'
import { openStore, WORKSPACE } from '../testing'
import { newNote } from './notes'

test('a text from the chat goes on with the note that is being written', async () => {
  const { get } = await openStore()
  get().startNoteFromText('one')
  get().writeNote({ ...get().noteDraft!, title: 'Half written' })
  get().startNoteFromText('two')
  expect(get().noteDraft).toMatchObject({ title: 'Half written', body: 'one\n\ntwo' })
})

test('the notes of a removed workspace are seen everywhere at once', async () => {
  const note: Note = {
    id: 'n',
    title: 't',
    body: 'b',
    tags: [],
    scope: 'w2',
    createdAt: 1,
    updatedAt: 1,
  }
  const { get, set, settle } = await openStore({
    'workspace:remove': () => ({}),
    'notes:list': () => [{ ...note, scope: 'global' }],
  })
  get().writeNote({ ...newNote('half written'), scope: 'w2' })
  set({ notes: [note], workspaces: [WORKSPACE, { ...WORKSPACE, id: 'w2' }] })
  const removal = get().removeWorkspace('w2')
  get().resolveConfirm(true)
  await removal
  await settle()
  expect(get().noteDraft).toMatchObject({ body: 'half written', scope: 'global' })
  expect(get().notes).toMatchObject([{ id: 'n', scope: 'global' }])
})
