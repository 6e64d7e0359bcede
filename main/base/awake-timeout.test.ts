import { afterEach, expect, test, vi } from 'vitest'
import { awakeTimeout } from './awake-timeout'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('the time in which the machine slept does not count', () => {
  vi.useFakeTimers()
  const callback = vi.fn()
  awakeTimeout(callback, 5_000)
  vi.advanceTimersByTime(4_500)
  const awake = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => awake() + 3_600_000)
  vi.advanceTimersByTime(500)
  expect(callback).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1_000)
  expect(callback).toHaveBeenCalledOnce()

  awakeTimeout(callback, 5_000)()
  vi.advanceTimersByTime(10_000)
  expect(callback).toHaveBeenCalledOnce()
})
