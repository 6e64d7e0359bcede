import { expect, test, vi } from 'vitest'
import { normalizeMathDelimiters } from './normalize-math'

const parsed = vi.hoisted(() => [] as string[])
vi.mock('./parse', async (load) => {
  const parse = await load<typeof import('./parse')>()
  const parseMarkdown: typeof parse.parseMarkdown = (markdown, singleDollarMath) => {
    parsed.push(markdown)
    return parse.parseMarkdown(markdown, singleDollarMath)
  }
  return { ...parse, parseMarkdown }
})

const D = '\uE001'
const I = '\uE000'

test.each([
  ['$$\nx^2\n$$'],
  ['$$$\nx^2\n$$$'],
  ['> $$\n> x^2\n> $$'],
  ['Costs $$5 and $$10'],
  ['\\(a\nb\\)'],
  ['\\[a\n\nb\\]'],
  ['\\[a %c\nb\\]'],
  ['`\\(x\\)` and [\\(x\\)](a)'],
  ['```\n\\(x\\)\n```'],
  ['\\\\(x\\\\)'],
  ['$\\(x\\)$'],
  ['> \\[\n> a\n> b\n> \\]'],
  ['```math\nx\n```'],
  ['```\n$$ not math\n```\n\n- $$\n  x\n  $$\n'],
])('%j is left as written', (text) => {
  expect(normalizeMathDelimiters(text, false)).toBe(text)
})

test.each([
  ['$$ x^2 +\ny^2 $$', `$$${D}x^2 + y^2$$`],
  ['$$ x^2\n$$', `$$${D}x^2$$`],
  ['$$\nx^2 $$ and more', `$$${D}x^2$$ and more`],
  ['$$ note\nmore text', '\\$\\$ note\nmore text'],
  ['$$\nx^2 +', '\\$\\$\nx^2 +'],
  ['$$$ x\ny\n$$$', '\\$\\$\\$ x\ny\n\\$\\$\\$'],
  ['Energy: \\(E=mc^2\\).', `Energy: $$${I}E=mc^2$$.`],
  ['\\[\na +\nb\n\\]', `$$${D}a + b$$`],
  ['me@example.com has \\(x\\)', `me@example.com has $$${I}x$$`],
  ['\\(a \\(b\\)', `$$${I}a \\(b$$`],
  ['- $$ a\n  b $$\n- $$ c', `- $$${D}a b$$\n- \\$\\$ c`],
  ['$$ a $ b\n\n$$ c\nd $$', `$$ a $ b\n\n$$${D}c d$$`],
  [
    '$$ \\begin{aligned}\na &= b \\\\\nc &= d\n\\end{aligned} $$\n\n# Next\n\n$$\nx\n$$',
    `$$${D}\\begin{aligned} a &= b \\\\ c &= d \\end{aligned}$$\n\n# Next\n\n$$\nx\n$$`,
  ],
])('%j is read as %j', (text, parsed) => {
  expect(normalizeMathDelimiters(text, false)).toBe(parsed)
})

test.each([
  ['lines', '$$ a\n\n$ b\n'],
  ['formulas', '$$ x y z w v\n'],
  ['list items', '- $$ a $\n- $$ b\n\n  c\n'],
  ['quotes', '> $$ ab\n'],
  ['fences', '$$ note\n\ntext\n\n'],
])('hundreds of broken %s are repaired without reading the text again for each', (_, broken) => {
  const text = broken.repeat(400)
  parsed.length = 0
  normalizeMathDelimiters(text, false)
  const read = parsed.reduce((sum, part) => sum + part.length, 0)
  expect(read / text.length).toBeLessThan(10)
})

test('a list of broken formulas is repaired at once', () => {
  parsed.length = 0
  const text = normalizeMathDelimiters('- $$ x +\n'.repeat(400), false)
  expect(text).toBe('- \\$\\$ x +\n'.repeat(400))
  expect(parsed.length).toBeLessThan(5)
})
