import { afterEach, expect, test, vi } from 'vitest'
import { everyFull } from './ticks'

afterEach(() => vi.useRealTimers())

test('a timer that goes off a little early still counts each second once', () => {
  vi.useFakeTimers({ now: 10_400 })
  const at: number[] = []
  const end = everyFull(1000, () => at.push(Date.now()))
  vi.advanceTimersByTime(600)
  expect(at).toEqual([11_000])
  // The clock is put back a little, which to the next timer is the same.
  vi.setSystemTime(10_997)
  vi.advanceTimersByTime(3000)
  expect(at).toEqual([11_000, 11_997, 13_000])
  end()
  vi.advanceTimersByTime(3000)
  expect(at).toHaveLength(3)
})
