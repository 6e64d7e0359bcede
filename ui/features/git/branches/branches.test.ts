import { expect, onTestFinished, test, vi } from 'vitest'
import { openStore, WORKSPACE } from '../../../store/testing'

const target = { workspaceId: WORKSPACE.id, folder: WORKSPACE.path }
const STATUS = { branch: 'topic' } as never

test('a thousand changes of files load the branches three times at most', async () => {
  const { bridge, settle } = await openStore()
  Object.assign(window, { addEventListener: vi.fn(), removeEventListener: vi.fn() })
  const { followBranches } = await import('./use-branches')
  const { oneAtATime } = await import('../../../store/one-at-a-time')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const load = vi.fn(() => new Promise<void>((resolve) => setTimeout(resolve, 50)))
  const stop = followBranches(oneAtATime(load))
  await settle()
  for (let index = 0; index < 1000; index++) {
    const relativePath = index % 10 ? `file-${index}` : '.'
    bridge.push('event:file-change', { changeType: 'change', relativePath })
  }
  for (let turn = 0; turn < 5; turn++) {
    vi.advanceTimersByTime(500)
    await settle()
  }
  expect(load.mock.calls.length).toBeGreaterThan(1)
  expect(load.mock.calls.length).toBeLessThanOrEqual(3)
  stop()
})

test('no branch is left while something is unsaved, and one that is made takes it along', async () => {
  const { bridge, get, set } = await openStore({
    'git:switch-branch': () => ({ ok: true, status: STATUS }),
    'git:create-branch': (_, name) =>
      name === '-x' ? { ok: false, error: 'Not a name' } : { ok: true, status: STATUS },
  })
  const { createProjectBranch, switchProjectBranch } = await import('./change-branch')
  set({ editorDirty: true })
  await expect(switchProjectBranch(target, 'topic')).rejects.toThrow('Save or revert')
  expect(await createProjectBranch(target, ' topic ')).toBe(STATUS)
  expect(bridge.callsTo('git:create-branch')).toEqual([[target, 'topic']])
  await expect(createProjectBranch(target, '-x')).rejects.toThrow('Not a name')
  await expect(createProjectBranch(target, ' ')).rejects.toThrow('Enter a name')

  const previewTarget = { kind: 'code', name: 'a', path: '/project/a', relativePath: 'a' } as const
  set({ editorDirty: false, previewTarget, setPreviewTarget: async () => false })
  expect(await switchProjectBranch(target, 'topic')).toBeNull()
  expect(bridge.callsTo('git:switch-branch')).toEqual([])
  set({ setPreviewTarget: async () => true })
  expect(await switchProjectBranch(target, 'topic')).toBe(STATUS)

  // Another project came to the front while the question stood there.
  set({
    setPreviewTarget: async () => {
      set({ activeWorkspace: { ...WORKSPACE, id: 'w2' } })
      return true
    },
  })
  await expect(switchProjectBranch(target, 'topic')).rejects.toThrow('active workspace changed')
  expect(get().previewTarget).toEqual(previewTarget)
  expect(bridge.callsTo('git:switch-branch')).toHaveLength(1)
})
