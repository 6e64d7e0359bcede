import { expect, test } from 'vitest'
import { type MarkdownDocument, parseDocument } from './document'

const PIECES = [
  'Some *words* and `code`.\n\n',
  'Costs $$5 and $$10\nand more',
  '\n',
  '\n\n',
  '- item\n',
  '- item\n\n  more of it\n\n',
  '2. second\n',
  '1',
  '> quote\n',
  '```ts\nconst a = 1\n\nconst b = 2\n```\n\n',
  '```\n',
  '$$\nx^2\n$$\n\n',
  '$$ a +\nb $$\n',
  '$$\n',
  '$$ a\n',
  '\\[\n',
  '\\]\n',
  '\\(x\\) ',
  'x\n',
  '    indented\n',
  '| a | b |\n| - | - |\n| 1 | 2 |\n',
  '# Title\n',
  '---\n',
  '-',
  '===\n',
  '<!-- note\n\n',
  '-->\n',
  '<b>bold</b>\n',
]
const DEFINITIONS = ['[a]: https://example.com\n', '[a] and [^1]\n', '[^1]: note\n\n']

/** The same numbers at every run. */
function randomNumbers(seed: number) {
  let state = seed
  return (below: number) => {
    state = (state * 1103515245 + 12345) % 2 ** 31
    return Math.floor((state / 2 ** 31) * below)
  }
}

const withoutPlaces = (blocks: unknown) =>
  JSON.stringify(blocks, (key, value) => (key === 'position' ? undefined : value))

test('a text that grows bit by bit reads like the whole', () => {
  for (let seed = 1; seed <= 150; seed++) {
    const random = randomNumbers(seed)
    const pieces = seed % 5 ? PIECES : [...PIECES, ...DEFINITIONS]
    const text = Array.from({ length: 14 }, () => pieces[random(pieces.length)]).join('')
    let grown: MarkdownDocument | undefined
    for (let end = 0; end < text.length; ) {
      end = Math.min(text.length, end + 1 + random(12))
      grown = parseDocument(text.slice(0, end), false, grown)
    }
    const whole = parseDocument(text, false)
    expect(withoutPlaces(grown?.blocks), JSON.stringify(text)).toBe(withoutPlaces(whole.blocks))
  }
})

test('what is read stays as it is while the text grows', () => {
  const paragraph = 'Costs $$5.\n\n$$ a +\nb $$\n\n- a list\n\n'
  let grown = parseDocument(paragraph.repeat(50), false)
  const first = grown.blocks[0]
  grown = parseDocument(`${grown.content}Next`, false, grown)
  expect(grown.blocks[0]).toBe(first)
  expect(grown.content.length - grown.settledLength).toBeLessThan(2 * paragraph.length)
})

test('another text starts anew', () => {
  const old = parseDocument('One\n\nTwo\n\nThree\n\n', false)
  const { blocks } = parseDocument('Une\n\nTwo\n\nThree\n\nFour', false, old)
  expect(withoutPlaces(blocks)).toContain('Une')
})

test('math between single dollars is read when asked for', () => {
  const plain = parseDocument('$x$', false)
  expect(withoutPlaces(plain.blocks)).not.toContain('inlineMath')
  expect(withoutPlaces(parseDocument('$x$', true, plain).blocks)).toContain('inlineMath')
})

test.each([
  ['marks without end', '*a_ '.repeat(8000)],
  ['searches for an end', '<!-- `'.repeat(8000)],
  ['quotes in quotes', `${'>'.repeat(20_000)} a`],
  ['a few hundred quotes in each other', `${'>'.repeat(500)} a`],
  ['lists in lists', '1. - '.repeat(4000)],
  ['a wide table', `${'| a '.repeat(2000)}|\n${'| - '.repeat(2000)}|\n`],
  ['a line without end', 'word '.repeat(20_000)],
  ['a long list', '- item\n'.repeat(10_000)],
  ['footnotes in a footnote', `[^a]: x\n${'    [^a]: y\n'.repeat(1900)}`],
  ['quotes in a list', '- > a\n'.repeat(9000)],
  ['short words behind a bracket', `[ ${'h '.repeat(24_000)}`],
])('%s show as they are written, after what can be read', (_, costly) => {
  const text = `*Before*\n\n${costly}\n\nAfter`
  let grown: MarkdownDocument | undefined
  for (let end = 0; end < text.length; ) {
    end = Math.min(text.length, end + 15_000)
    grown = parseDocument(text.slice(0, end), false, grown)
  }
  const whole = parseDocument(text, false)
  expect(whole.blocks.map(([block]) => block?.type).slice(0, 2)).toEqual(['paragraph', 'html'])
  expect(withoutPlaces(grown?.blocks)).toBe(withoutPlaces(whole.blocks))
})

const CHAPTER = `# Chapter

${'Some *words* of an ordinary length, with [a link](https://example.com) and `code`. '.repeat(4)}

- one
- two
  - more of it

| a | b |
| - | - |
| 1 | 2 |

\`\`\`js
const a = 1
\`\`\`

> A quote

`

test.each([
  ['a guide of 200 KB', CHAPTER.repeat(400)],
  ['one with links by name', `${CHAPTER.repeat(200)}See [here].\n\n[here]: https://example.com\n`],
  ['a log of 5 MB', `Log:\n\`\`\`\n${'12:00:00 all is well\n'.repeat(250_000)}\`\`\`\n\nEnd`],
])('%s is read to its end', (_, text) => {
  expect(parseDocument(text, false).plainFrom).toBeUndefined()
})
