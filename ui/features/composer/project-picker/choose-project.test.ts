import { expect, test } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { held, openStore, WORKSPACE } from '../../../store/testing'

const NOTES = { path: '/notes.txt', name: 'notes.txt', kind: 'text' as const, content: 'one' }

test.each([
  ['goes along to the chosen project, before what stands there', 'w2', null, 'w2'],
  ['waits in the chosen project when the user goes on to another one', 'w2', 'w3', 'w2'],
  ['stays with the user who goes back to it', 'w2', 'w1', 'w1'],
  ['stays where it is when its own project is chosen', 'w1', null, 'w1'],
  ['stays when the project cannot be opened', 'gone', null, 'w1'],
])('the first prompt %s', async (_what, chosen, next, place) => {
  const [arrive, release] = held(null)
  const { get, set } = await openStore({
    'workspace:set-active': async (id) => {
      if (id === chosen) await arrive()
      if (id === 'gone') throw new Error('gone')
      return { ...WORKSPACE, id }
    },
    'session:resume-target': () => null,
  })
  const { chooseWorkspace } = await import('./choose-project')
  set({ workspaces: ['w1', 'w2', 'w3'].map((id) => ({ ...WORKSPACE, id })) })
  get().saveComposerDraft('w1', { text: 'first', attachments: [NOTES] })
  get().saveComposerDraft('w2', { text: 'earlier', attachments: [] })
  const choosing = chooseWorkspace(chosen)
  await eventually(() => expect(get().awaitedWorkspaceId).toBe(chosen === 'w1' ? null : chosen))
  const moving = next && get().activateWorkspace(next)
  release()
  await Promise.all([choosing, moving])
  // Where the message box is, it has yet to take what comes.
  const { composerDrafts, returnedDrafts } = get()
  const drafts = { ...composerDrafts, ...returnedDrafts }
  expect(drafts[place]).toMatchObject({
    text: expect.stringMatching(/^first/),
    attachments: [NOTES],
  })
  expect(Object.values(drafts).filter(({ text }) => text.includes('first'))).toHaveLength(1)
})
