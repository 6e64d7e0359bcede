import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { askOnce } from './ask-once'

test('a silent drive is asked once, waited for once, and holds up no other', async () => {
  const asked: string[] = []
  let reply = (_: string) => {}
  const ask = askOnce((path) => {
    asked.push(path)
    if (path === '/near') return Promise.resolve('here')
    return new Promise<string>((resolve) => {
      reply = resolve
    })
  })
  const timed = async (path: string) => {
    const start = performance.now()
    return { answer: await ask(path).inTime(), took: performance.now() - start }
  }

  const [first, second, near] = await Promise.all(['/far', '/far', '/near'].map(timed))
  expect([first!.answer, second!.answer, near!.answer]).toEqual([undefined, undefined, 'here'])
  expect(first!.took).toBeGreaterThan(900)
  expect(near!.took).toBeLessThan(500)
  const later = await timed('/far')
  expect(later.answer).toBeUndefined()
  expect(later.took).toBeLessThan(500)
  expect(asked).toEqual(['/far', '/near'])

  const { answer } = ask('/far')
  reply('back')
  expect(await answer).toBe('back')
  void ask('/far')
  expect(asked).toEqual(['/far', '/near', '/far'])
})

test('an answer that came while we could not run counts', async () => {
  const ask = askOnce(() => sleep(100, 'here'))
  const answer = ask('/near').inTime()
  const end = performance.now() + 1300
  while (performance.now() < end);
  expect(await answer).toBe('here')
})
