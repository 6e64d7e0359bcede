import { expect, test } from 'vitest'
import { openStore, runtime, WORKSPACE } from '../../store/testing'
import { parseDiff } from './diff-files'

const FILES = parseDiff('diff --git a/api/a.c b/api/a.c\n@@ -1 +1 @@\n-a\n+b\n')
const TARGET = { workspaceId: WORKSPACE.id, folder: WORKSPACE.path }

async function open() {
  const store = await openStore({ 'file:discard-diff': () => {} })
  const { discardDiffFiles } = await import('./discard')
  const discard = () => discardDiffFiles(TARGET, FILES, 'api/')
  return { ...store, discard, sent: () => store.bridge.callsTo('file:discard-diff') }
}

test('changes are taken back exactly as they were shown, and their file closes', async () => {
  const { get, set, discard, sent } = await open()
  set({ previewTarget: { kind: 'code', name: 'a.c', path: '/project/a.c', relativePath: 'a.c' } })
  const outcome = discard()
  expect(get().confirmRequest?.message).toContain('\n\napi/a.c')
  get().resolveConfirm(true)
  expect(await outcome).toBe(true)
  expect(sent()).toEqual([[TARGET, [FILES[0]!.patch]]])
  await expect.poll(() => get().previewTarget).toBeNull()
})

test('unsaved edits and agents at work refuse before anything is asked', async () => {
  const { get, set, discard, sent } = await open()
  set({ editorDirty: true })
  await expect(discard()).rejects.toThrow('Save or close the unsaved editor')
  set({ editorDirty: false, sessionRuntimes: { b: runtime('b', { activity: 'working' }) } })
  await expect(discard()).rejects.toThrow('Wait for all agents')
  // An agent is idle once it has handed its work on.
  const teamWith = (member: object) => ({ b: { members: [member] } as never })
  set({ sessionRuntimes: { b: runtime('b') }, activeTeams: teamWith({ isWorking: true }) })
  await expect(discard()).rejects.toThrow('Wait for all agents')
  expect(get().confirmRequest).toBeNull()

  set({ activeTeams: teamWith({ isWorking: true, hasWorktree: true }) })
  const outcome = discard()
  set({ activeWorkspace: { ...WORKSPACE, id: 'w2' } })
  get().resolveConfirm(true)
  expect(await outcome).toBe(false)
  expect(sent()).toEqual([])
})
