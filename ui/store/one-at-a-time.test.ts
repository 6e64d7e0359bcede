import { expect, test } from 'vitest'
import { oneAtATime } from './one-at-a-time'

test('who asks during a run shares the next one, also after a failure', async () => {
  const ends: ((fail: boolean) => void)[] = []
  const ask = oneAtATime(
    () =>
      new Promise<number>((resolve, reject) => {
        const run = ends.length
        ends.push((fail) => (fail ? reject(new Error('failed')) : resolve(run)))
      }),
  )
  const first = ask()
  await Promise.resolve()
  await Promise.resolve()
  const [second, third] = [ask(), ask()]
  expect(ends).toHaveLength(1)
  ends[0]!(true)
  await expect(first).rejects.toThrow('failed')
  await expect.poll(() => ends.length).toBe(2)
  ends[1]!(false)
  expect(await Promise.all([second, third])).toEqual([1, 1])
})
