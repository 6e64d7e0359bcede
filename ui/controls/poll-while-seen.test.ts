import { expect, test, vi } from 'vitest'
import { pollWhileSeen } from './poll-while-seen'

test('what takes long is asked for less often, and nothing unseen', async () => {
  vi.useFakeTimers()
  const page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  try {
    let workMs = 0
    const refresh = vi.fn(() => new Promise((resolve) => setTimeout(resolve, workMs)))
    const stop = pollWhileSeen(refresh)
    await vi.advanceTimersByTimeAsync(10_100)
    expect(refresh).toHaveBeenCalledTimes(3)
    workMs = 2000
    await vi.advanceTimersByTimeAsync(5000 + 2000 + 7000)
    expect(refresh).toHaveBeenCalledTimes(4)
    workMs = 60_000
    await vi.advanceTimersByTimeAsync(1000 + workMs + 29_000)
    expect(refresh).toHaveBeenCalledTimes(5)
    workMs = 0
    await vi.advanceTimersByTimeAsync(1000)
    expect(refresh).toHaveBeenCalledTimes(6)
    page.hidden = true
    await vi.advanceTimersByTimeAsync(60_000)
    expect(refresh).toHaveBeenCalledTimes(6)
    page.hidden = false
    page.dispatchEvent(new Event('visibilitychange'))
    expect(refresh).toHaveBeenCalledTimes(7)
    stop()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(refresh).toHaveBeenCalledTimes(7)
  } finally {
    vi.unstubAllGlobals()
    vi.useRealTimers()
  }
})
