import { expect, test } from 'vitest'
import { readOpenCode } from './open-code'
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
])('the open code block %j reads as the parser reads it', (text) => {
  expect(parseMarkdown(text, false).children).toMatchObject([readOpenCode(text)])
})

test.each([
  '```ts\na\n```',
  '```ts\na\n  ````  \nb',
  '``` a b\nc',
  '```ts',
  'a\n```\n',
  '```\r\na',
])('%j is left to the parser', (text) => {
  expect(readOpenCode(text)).toBeUndefined()
})
