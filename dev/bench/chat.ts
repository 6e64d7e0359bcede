import type { Page } from 'playwright-core'
import { atMost, type Figure, median, toKnow } from './support/figures'
import { openScripted } from './support/scripted-app'
import { watchStore } from './support/store-watch'

const TURNS = 286
/** A question, a group of tool calls, an answer. */
const ROWS_A_TURN = 3
const ANSWER_CHARS = 120_000
const DELTAS = 6000
const WORD = 'typing '
const WORDS_AT_REST = 12
/** Ten milliseconds pass between two of these: about 200 deltas a second. */
const DELTAS_AT_ONCE = 2

const text = (value: string) => [{ type: 'text', text: value }]
const assistant = (content: unknown[]) => ({ role: 'assistant', content, timestamp: Date.now() })

/** What an agent says in one turn of a long conversation: 7 messages, 4 tool calls. */
function pastTurn(turn: number) {
  const calls = ['read', 'bash', 'edit', 'grep'].map((name) => ({
    type: 'toolCall',
    id: `call-${turn}-${name}`,
    name,
    arguments: { path: `src/${turn}.ts`, command: 'npm test', oldText: 'a\nb', newText: 'c' },
  }))
  return [
    { type: 'message_start', message: { role: 'user', content: text(`Question ${turn}`) } },
    { type: 'message_end', message: assistant(calls) },
    ...calls.map(({ id, name }) => ({
      type: 'tool_execution_end',
      toolCallId: id,
      toolName: name,
      result: { content: text('first line\n'.repeat(20)) },
    })),
    { type: 'turn_end' },
    { type: 'message_end', message: assistant(text(section(turn).slice(0, 600))) },
  ]
}

const section = (index: number) => `## Part ${index}

A paragraph of **ordinary** prose with \`code\` and a [link](https://example.com/${index}), as an
agent writes it. ${'It goes on for a while, over a line or two. '.repeat(24)}

\`\`\`ts
${Array.from({ length: 12 }, (_, line) => `const value${line} = compute(${index}, ${line})`).join('\n')}
\`\`\`

| name | value | meaning |
| --- | ---: | --- |
${Array.from({ length: 6 }, (_, row) => `| row ${row} | ${row * index} | what it is for |`).join('\n')}

$$
x_{${index}}^2 + \\frac{a}{b_{${index}}} = \\sqrt{c}
$$

`

function longAnswer(): string {
  let answer = ''
  for (let index = 0; answer.length < ANSWER_CHARS; index++) answer += section(index)
  return answer
}

const ANSWER = longAnswer()

function inDeltas(answer: string): string[] {
  const size = Math.ceil(ANSWER.length / DELTAS)
  return Array.from({ length: DELTAS }, (_, index) =>
    answer.slice(index * size, (index + 1) * size),
  )
}

function script(go: object): object[] {
  const deltas = inDeltas(ANSWER).map((delta) => ({
    send: { type: 'message_update', assistantMessageEvent: { type: 'text_delta', delta } },
  }))
  const history = Array.from({ length: TURNS }, (_, turn) => pastTurn(turn)).flat()
  return [
    ...history.map((frame) => ({ send: frame })),
    go,
    ...deltas.flatMap((delta, index) =>
      index % DELTAS_AT_ONCE === 0 ? [{ wait: 10 }, delta] : [delta],
    ),
  ]
}

const rowCount = (page: Page) =>
  page.evaluate(() => [
    document.querySelectorAll('.chat-row').length,
    document.querySelectorAll('.chat-row:empty').length,
  ])

/** Asks little of the page: a search for a text would cost more than all that is measured. */
const isStreaming = (page: Page) => page.evaluate(() => !window.chatWatch.isOver())

export default async function measureChat(): Promise<Figure[]> {
  const app = await openScripted(script, [watchStore])
  try {
    const { page, composer } = app
    let [rows = 0, undrawn = 0] = await rowCount(page)
    while (rows < TURNS * ROWS_A_TURN || undrawn > 0) {
      await page.waitForTimeout(200)
      ;[rows = 0, undrawn = 0] = await rowCount(page)
    }

    await composer.focus()
    await page.evaluate(() => window.chatWatch.start())
    for (let word = 0; word < WORDS_AT_REST; word++) await page.keyboard.type(WORD, { delay: 60 })
    const atRest = await page.evaluate(() => window.chatWatch.read())

    await page.evaluate(() => {
      window.storeWatch.start()
      window.chatWatch.start()
    })
    app.go()
    let words = 0
    for (; await isStreaming(page); words++) await page.keyboard.type(WORD, { delay: 60 })
    const seen = await page.evaluate(() => window.chatWatch.read())
    // Other work on the machine comes and goes: what typing costs by itself is asked again.
    await page.evaluate(() => window.chatWatch.start())
    for (let word = 0; word < WORDS_AT_REST; word++) await page.keyboard.type(WORD, { delay: 60 })
    const afterwards = await page.evaluate(() => window.chatWatch.read())
    const kept = await page.evaluate(() => window.storeWatch.read())
    const committed = inDeltas(kept.answer)
    const misplaced = inDeltas(ANSWER).filter((delta, index) => delta !== committed[index])

    const slowShare = ({ keyDelays }: { keyDelays: number[] }, typed: number) =>
      keyDelays.filter((delay) => delay > 50).length / (typed * WORD.length)
    const slowAtRest = (slowShare(atRest, WORDS_AT_REST) + slowShare(afterwards, WORDS_AT_REST)) / 2
    const { length } = seen.frames
    const tenth = Math.floor(length / 10)
    return [
      toKnow('rows above the running answer', rows),
      atMost('committed bubbles drawn again while it streams', seen.redrawnBubbles, 0),
      atMost('drawings of the running answer a frame', seen.liveDrawings / length, 1),
      atMost(
        'cost of a frame in the last tenth of the answer over the first',
        median(seen.frames.slice(-tenth)) / median(seen.frames.slice(0, tenth)),
        1.5,
      ),
      toKnow('ms of script in a frame', median(seen.frames)),
      toKnow('share of key presses that show after more than 50 ms at rest', slowAtRest),
      atMost(
        'the same share while it streams, beyond that',
        slowShare(seen, words) - slowAtRest,
        0.05,
      ),
      atMost('ms in the store for any one event', kept.longestEvent, 50),
      atMost('committed messages whose state changed', kept.changedMessages, 0),
      atMost('changes of the transcript', kept.transcripts, 1),
      atMost('deltas lost or doubled', misplaced.length, 0),
    ]
  } finally {
    await app.end()
  }
}
