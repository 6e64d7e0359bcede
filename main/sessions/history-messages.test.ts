/*
 * Exercises the steps that prepare session messages for display or export: trimming, paging,
 * Markdown, export names, stopped answers and fork points. Most cases call pure functions on
 * values built in place; those that need a session file write one into a temporary folder that the
 * whole run shares and that is removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { formatAttachedFile, splitAttachedFiles } from '../../shared/prompts/attached-files'
import { readForkPointsCached } from './fork-points'
import { sessionHistoryToMarkdown } from './history-markdown'
import {
  MAX_CONTENT_CHARS,
  MAX_IMAGE_DATA_CHARS,
  pageSessionHistoryMessages,
  trimGetMessagesResponse,
  trimMessagePayload,
} from './message-limits'
import { suggestExportName } from './session-history'
import { withStoppedAnswers } from './stopped-answers'

let dir: string
beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'history-'))
})
afterAll(() => rmSync(dir, { recursive: true }))

/**
 * Writes one JSON object per line and returns the path. Using a name again replaces the file,
 * which the fork point test relies on.
 */
const file = (name: string, ...lines: object[]) => {
  const path = join(dir, name)
  writeFileSync(path, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  return path
}

test('long texts and heavy images are cut, each with its note, and the rest stays', () => {
  // Exactly at the limit, so one more character makes the note report 1 truncated character.
  const full = 'x'.repeat(MAX_CONTENT_CHARS)
  const long = `${full}y`
  const heavy = 'x'.repeat(MAX_IMAGE_DATA_CHARS + 1)
  const note = `${full}\n\n… truncated 1 characters`
  // A thinking block passes uncut: within content only a block's text and heavy image data are
  // bounded, while the message's own thinking field is cut.
  const kept = { type: 'thinking', thinking: long }
  expect(
    trimMessagePayload({
      role: 'assistant',
      content: [
        { type: 'text', text: long },
        { type: 'image', mimeType: 'm', data: heavy },
        kept,
        'odd',
      ],
      toolCalls: [{ arguments: long, result: long }],
      result: long,
      thinking: long,
    }),
  ).toEqual({
    role: 'assistant',
    content: [
      { type: 'text', text: `${note} for UI performance` },
      { type: 'image', mimeType: 'm', data: '', _omitted: true },
      kept,
      'odd',
    ],
    toolCalls: [{ arguments: `${full}…`, result: note }],
    result: note,
    thinking: `${full}…`,
  })
  // A text of exactly the maximum length is not yet too long.
  expect(trimMessagePayload({ content: full })).toEqual({ content: full })
})

test('the page gets the newest messages and learns how many there were', () => {
  const reply = (count: number) => ({
    success: true,
    data: { messages: Array.from({ length: count }, (_, n) => ({ n })), more: 1 },
  })
  // 150 is the most that a reply keeps, so nothing is cut here.
  expect(trimGetMessagesResponse(reply(150)).data).toMatchObject({
    truncatedFromStart: false,
    totalMessageCount: 150,
    more: 1,
  })
  const { data } = trimGetMessagesResponse(reply(151))
  expect(data).toMatchObject({ truncatedFromStart: true, totalMessageCount: 151 })
  // One message too many drops the oldest, n 0.
  expect(data.messages[0]).toEqual({ n: 1 })
  const odd = { data: { messages: 'none' } }
  // The very same object comes back, not a copy.
  expect(trimGetMessagesResponse(odd)).toBe(odd)
})

// 250 messages make pages of 100, 100 and 50. Page 2.7 is truncated to 2, -1 and NaN become 1, and
// 9 is held to the last page, 3. No messages at all still make one empty page.
test.each([
  [0, 1, 1, 1, 0],
  [250, 3, 3, 3, 50],
  [250, 2.7, 2, 3, 100],
  [250, -1, 1, 3, 100],
  [250, 9, 3, 3, 50],
  [250, Number.NaN, 1, 3, 100],
])('of %i messages page %f is page %i of %i with %i', (total, asked, page, totalPages, count) => {
  const shown = pageSessionHistoryMessages(new Array(total).fill({}), asked)
  expect(shown).toMatchObject({ total, page, totalPages, pageSize: 100 })
  expect(shown.messages).toHaveLength(count)
})

test('a session as Markdown', () => {
  // Covers a time in seconds, an image and a tool call without names, a tool result with backticks
  // in it, an entry that is no object, and a message without a role.
  const messages = [
    {
      role: 'user',
      content: [{ type: 'text', text: 'Hi' }, { type: 'image', name: 'a.png' }, { type: 'image' }],
      timestamp: 1_700_000_000,
    },
    {
      role: 'assistant',
      provider: 'p',
      model: 'm',
      content: [
        { type: 'text', text: 'Answer' },
        { type: 'thinking', thinking: 'Hm' },
        { type: 'toolCall', name: 'read', arguments: { path: 'a' } },
        { type: 'toolCall' },
      ],
    },
    {
      role: 'toolResult',
      toolName: 'read',
      isError: true,
      content: 'a ``` b',
      timestamp: 'one day',
    },
    'skipped',
    { content: '' },
  ]
  const meta = { title: ' ', sessionId: 's', projectPath: '/p', exportedAt: 'now' }
  // The count is 5 although the plain string is not rendered. The tool result has a fence of four
  // backticks because its text contains three.
  expect(sessionHistoryToMarkdown(messages, meta)).toBe(`# Session history

- Session ID: \`s\`
- Project: \`/p\`
- Exported: now
- Messages: 5

---

## User · 2023-11-14T22:13:20.000Z

Hi

*[Image: a.png]*
*[Image: image]*

---

## Assistant (p / m)

Answer
<details>
<summary>Thinking</summary>

Hm

</details>

**Tool calls**

- \`read\`

\`\`\`json
{
  "path": "a"
}
\`\`\`
- \`tool\`

\`\`\`json
{}
\`\`\`

---

### Tool result: \`read\` (error) · one day

\`\`\`\`text
a \`\`\` b
\`\`\`\`

---

## System

*(empty)*

---
`)
  // The header ends in an empty line and the body is empty, which leaves three newlines after the
  // rule.
  expect(sessionHistoryToMarkdown([], meta)).toMatch(/- Messages: 0\n\n---\n\n\n$/)
})

test('an answer that was stored as plain text is exported as that text', () => {
  const answer = { role: 'assistant', content: 'Plain words' }
  // Without exportedAt the header holds the current time, so only the message's part is compared.
  const markdown = sessionHistoryToMarkdown([answer], {
    title: '',
    sessionId: null,
    projectPath: null,
  })
  expect(markdown).toContain('## Assistant\n\nPlain words\n\n---')
})

// Characters such as the slash, colon and question mark turn into dashes, a blank title gives way
// to the session id, and a long title is cut to 80 characters.
test.each([
  ['a/b: c?', 's', 'a-b- c-.md'],
  [' ', 'x:y', 'session-x-y.md'],
  ['x'.repeat(90), 's', `${'x'.repeat(80)}.md`],
])('the export of %j is named', (title, id, name) =>
  expect(suggestExportName(title, id)).toBe(name),
)

test('answers that the user stopped return to their place, those of left branches do not', async () => {
  const stopped = (timestamp: number | string) => ({
    role: 'assistant',
    stopReason: 'aborted',
    timestamp,
  })
  const entry = (id: string, parentId: string | null, message: object = {}) => ({
    id,
    parentId,
    message,
  })
  // The parents form a tree: from "leaf" they lead over "there", "b", "a" and "early" to "root",
  // while "left" hangs off "a" and is on no path to "leaf". "root" points back to "leaf", so
  // following the parents has to end despite the loop.
  const path = file(
    'stopped.jsonl',
    entry('root', 'leaf'),
    entry('early', 'root', stopped(5)),
    entry('a', 'early', stopped('20')),
    entry('left', 'a', stopped(25)),
    entry('b', 'a', stopped(30)),
    entry('there', 'b', stopped(40)),
    entry('leaf', 'there'),
    { type: 'label' },
  )
  const messages = [
    { role: 'user', timestamp: 10 },
    { role: 'user', timestamp: 20 },
    { role: 'user', timestamp: 35 },
    { role: 'assistant', timestamp: 40 },
  ]
  const restored = await withStoppedAnswers({ data: { messages } }, path)
  // The answers of 20 and 30 are put in by time, the first after the user message of the same time
  // and with its timestamp still a string. The one of 5 is older than the first message, 25 lies
  // on the left branch, and 40 is already there.
  expect(restored.data.messages.map(({ timestamp }) => timestamp)).toEqual([
    10,
    20,
    '20',
    30,
    35,
    40,
  ])
  const reply = { data: { messages } }
  // A session file that can't be read leaves the reply as the same object.
  expect(await withStoppedAnswers(reply, join(dir, 'none'))).toBe(reply)
})

test('fork points are the texts of the user, read anew when the file grows', async () => {
  const user = (id: string, content: unknown) => ({
    type: 'message',
    id,
    message: { role: 'user', content },
  })
  // Only "1" and "3" qualify: the second has an empty id, and the third holds an image but no
  // text.
  const lines = [
    user('1', 'one'),
    user('', 'no id'),
    user('2', [{ type: 'image' }]),
    user('3', 'three'),
  ]
  const path = file('forks.jsonl', ...lines)
  expect(await readForkPointsCached(path)).toEqual([
    { entryId: '1', text: 'one' },
    { entryId: '3', text: 'three' },
  ])
  // The added line changes the size, so the cached list is refused even if the modification time
  // were equal.
  file('forks.jsonl', ...lines, user('4', 'four'))
  expect(await readForkPointsCached(path)).toHaveLength(3)
})

test('a prompt with long files comes back as the prompt and its files', () => {
  // Two files share the 80_000 characters, 40_000 each; the bound of 81_000 leaves room for the
  // prompt, the notes and the wrapping of the files.
  const files = ['a.json', 'b.txt'].map((name) => formatAttachedFile(name, 'x'.repeat(200_000)))
  const prompt = `look\n\n${files.join('')}`
  const { content } = trimMessagePayload({ role: 'user', content: prompt })
  expect(content.length).toBeLessThan(81_000)
  // Each file is shortened inside its own wrapping, so both can still be told from the prompt.
  expect(splitAttachedFiles(content)).toEqual({ text: 'look\n\n', fileNames: ['a.json', 'b.txt'] })
})
