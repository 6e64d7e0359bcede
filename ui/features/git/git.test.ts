/*
 * Checks the git lock and the timing of worktree refreshes against a fake bridge and fake timers,
 * so that no test waits for real time.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createFakeBridge, type FakeBridge } from '../../../test/fake-bridge'
import { withGitOperation } from './git-lock'
import { subscribeWorktreeRefresh } from './worktree-refresh'

let bridge: FakeBridge
beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  bridge = createFakeBridge()
  vi.stubGlobal('window', { vellDesktop: bridge.api })
})

test('one git action at a time, and a failed one makes room for the next', async () => {
  const second = vi.fn()
  // The second call is made while the first still holds the lock, and its action must never start.
  const first = withGitOperation(async () => {
    await expect(withGitOperation(second)).rejects.toThrow('Another Git operation is in progress')
    throw new Error('no')
  })
  await expect(first).rejects.toThrow('no')
  expect(second).not.toHaveBeenCalled()
  // Passes only if the lock was let go after the throw above.
  expect(await withGitOperation(async () => 3)).toBe(3)
})

test('a view looks again after a turn, a change of everything, and a burst of others', () => {
  const refresh = vi.fn()
  const change = (relativePath: string) =>
    bridge.push('event:file-change', { changeType: 'change', relativePath })
  // With false, changes of single files are ignored; the end of a turn and a change of '.' still
  // refresh at once.
  const stopQuiet = subscribeWorktreeRefresh(refresh, false)
  change('a')
  vi.advanceTimersByTime(1000)
  expect(refresh).toHaveBeenCalledTimes(0)
  bridge.push('event:vell', { type: 'agent_end' })
  change('.')
  expect(refresh).toHaveBeenCalledTimes(2)
  stopQuiet()

  const stop = subscribeWorktreeRefresh(refresh, true)
  // Every change starts the wait of 400 ms anew: ten changes 399 ms apart cause no refresh, and 1
  // ms more after the last causes exactly one.
  for (let index = 0; index < 10; index++) {
    change('a')
    vi.advanceTimersByTime(399)
  }
  expect(refresh).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(1)
  expect(refresh).toHaveBeenCalledTimes(3)
  // Stopping also cancels a refresh that is still waiting.
  change('a')
  stop()
  vi.advanceTimersByTime(1000)
  expect(refresh).toHaveBeenCalledTimes(3)
})
