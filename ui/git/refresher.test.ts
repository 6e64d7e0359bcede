import { expect, test, vi } from 'vitest'
import { createRefresher } from './refresher'

test('however often it is asked during a load, one more follows', async () => {
  const ends: (() => void)[] = []
  const load = vi.fn(() => new Promise<void>((resolve) => ends.push(resolve)))
  const refresh = createRefresher(load)
  const first = refresh()
  const later = [refresh(), refresh()]
  expect(load).toHaveBeenCalledTimes(1)
  ends[0]!()
  await first
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2))
  ends[1]!()
  await Promise.all(later)
  expect(load).toHaveBeenCalledTimes(2)
})
