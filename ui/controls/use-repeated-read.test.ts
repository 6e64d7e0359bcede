import { afterEach, expect, test, vi } from 'vitest'
import { repeatedly } from './use-repeated-read'

afterEach(() => vi.useRealTimers())

test('one request at a time, an early wish is met after it, and none while it rests', async () => {
  vi.useFakeTimers()
  let asked = 0
  let running = 0
  let most = 0
  const { refresh, rest } = repeatedly(async () => {
    asked++
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve, 300))
    running--
    return 1000
  })
  refresh()
  refresh()
  refresh()
  await vi.advanceTimersByTimeAsync(700)
  expect(asked).toBe(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toBe(3)
  rest()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(asked).toBe(3)
  refresh()
  await vi.advanceTimersByTimeAsync(300)
  expect([asked, most]).toEqual([4, 1])
  rest()
})
