import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { mapWithConcurrency } from './map-with-concurrency'

test.each([
  [0, 1],
  [2.9, 2],
  [9, 5],
])('a limit of %d runs %d at a time and keeps the order', async (limit, expected) => {
  let running = 0
  let most = 0
  const results = await mapWithConcurrency([5, 4, 3, 2, 1], limit, async (turns, index) => {
    most = Math.max(most, ++running)
    for (let i = 0; i < turns; i++) await setImmediate()
    running--
    return index
  })
  expect(results).toEqual([0, 1, 2, 3, 4])
  expect(most).toBe(expected)
})

test('a failure is told at once, and the other workers go on', async () => {
  const seen: number[] = []
  const mapping = mapWithConcurrency([0, 1, 2, 3], 2, async (item) => {
    seen.push(item)
    if (item === 0) throw new Error(`no ${item}`)
  })
  await expect(mapping).rejects.toThrow('no 0')
  await expect.poll(() => seen).toEqual([0, 1, 2, 3])
})
