import { expect, test } from 'vitest'
import { stepsTaken } from './step-count'
import { createReader } from './use-document'

const LIST = '- item with *some* words\n'.repeat(500)

/** The text after each more character, and what it all took the parser. */
function grow(read: ReturnType<typeof createReader>, more: string) {
  const before = stepsTaken()
  const shown = [...more].map((_, at) => read(LIST + more.slice(0, at + 1), false, true).content)
  return { shown, steps: stepsTaken() - before }
}

test('the more a growing text takes to read, the more rarely it is read', () => {
  const read = createReader()
  const first = read(LIST, false, true)
  const more = 'word '.repeat(100)
  const { shown, steps } = grow(read, more)
  expect(steps / more.length).toBeLessThan(60_000)
  expect(new Set(shown).size).toBeGreaterThan(2)
  expect(first.content).toBe(LIST)
  expect(read(LIST + more, false, false).content).toBe(LIST + more)
})

test('a short text is read with every character', () => {
  const read = createReader()
  for (const text of ['H', 'He', 'Hel']) expect(read(text, false, true).content).toBe(text)
})
