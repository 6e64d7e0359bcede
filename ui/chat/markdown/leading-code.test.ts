/*
 * Holds `readLeadingCode` to the results of the real parser, for code blocks that may still grow,
 * for finished ones with text behind them, and for texts it must decline.
 */
import { expect, test } from 'vitest'
import { readLeadingCode } from './leading-code'
import { parseMarkdown } from './parse'

test.each([
  '```ts\n',
  '```ts\n\n',
  '```ts\nconst a = 1',
  '```ts\nconst a = 1\n',
  '```ts\nconst a = 1\n\n',
  '```\n  indented\n\tby a tab\n``',
  '~~~~c++\n~~~\n    ~~~~\n```\n',
  '```ts\n$$ [a]: b\n``` not the end\n',
  '```ts\na\n```',
  '```\n```',
])('the code block %j reads as the parser reads it', (text) => {
  const { code, end } = readLeadingCode(text)!
  expect(parseMarkdown(text, false).children).toMatchObject([code])
  // Also for a closed fence with no line feed behind it, since more text on that line could still
  // make it part of the code.
  expect(end).toBeUndefined()
})

test.each([
  ['```ts\na\n\n```\n', '# b\n```\nc\n```\n'],
  ['~~~\na\n  ~~~~  \n', 'b'],
])('after the code block %j the text goes on', (block, rest) => {
  const { code, end } = readLeadingCode(block + rest)!
  expect(parseMarkdown(block + rest, false).children[0]).toMatchObject(code)
  expect(end).toBe(block.length)
})

// In turn: words after the language, an opening line not yet ended, text before the fence, and a
// carriage return.
test.each(['``` a b\nc', '```ts', 'a\n```\n', '```\r\na'])('%j is left to the parser', (text) => {
  expect(readLeadingCode(text)).toBeUndefined()
})
