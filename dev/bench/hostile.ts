import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure } from './support/figures'
import { HOSTILE_TEXTS } from './support/hostile-texts'

const PIECES = 40
const PAUSE_MS = 20
const FLOOD_MS = 15_000

const message = (text: string) => ({
  role: 'assistant',
  content: [{ type: 'text', text }],
  timestamp: Date.now(),
})

function streamed(text: string): object[] {
  const size = Math.ceil(text.length / PIECES)
  const pieces = Array.from({ length: PIECES }, (_, at) => text.slice(at * size, (at + 1) * size))
  return [
    ...pieces.flatMap((delta) => [
      { wait: PAUSE_MS },
      { send: { type: 'message_update', assistantMessageEvent: { type: 'text_delta', delta } } },
    ]),
    { send: { type: 'message_end', message: message(text) } },
  ]
}

/** Follows the window's frames: the longest time without one, since the last question. */
function watchFrames(): void {
  let last = performance.now()
  let longest = 0
  const follow = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    requestAnimationFrame(follow)
  }
  follow()
  Object.assign(window, {
    longestHold: () => {
      const answer = longest
      longest = 0
      return answer
    },
  })
}

const longestHold = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame)
    return (window as unknown as { longestHold(): number }).longestHold()
  })

async function openWith(home: string, script: object) {
  const file = join(home, 'script.json')
  writeFileSync(file, JSON.stringify(script))
  const app = await launch({
    appDir: ROOT,
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false },
    env: { VELL_AGENT_SCRIPT: file },
  })
  await app.page.addInitScript('globalThis.__name = (named) => named')
  await app.page.addInitScript(watchFrames)
  await app.page.reload()
  return app
}

const texts = Object.entries(HOSTILE_TEXTS)

/** Each text as an agent would write it, one after the other. */
async function holdsWhileStreaming(): Promise<[name: string, ms: number][]> {
  const home = createHome()
  const start = (index: number) => join(home, `go-${index}`)
  const run = texts.flatMap(([, text], index) => [
    { wait: { file: start(index) } },
    ...streamed(`${text}\n\nEnd ${index}.`),
  ])
  const { page, end } = await openWith(home, { on: { prompt: [[{ run }]] } })
  try {
    const composer = page.locator('textarea:visible').last()
    await composer.fill('Go')
    await composer.press('Enter')
    const holds: [string, number][] = []
    for (const [index, [name]] of texts.entries()) {
      await longestHold(page)
      writeFileSync(start(index), '')
      await page.locator('.chat-row', { hasText: `End ${index}.` }).waitFor({ state: 'attached' })
      holds.push([name, await longestHold(page)])
    }
    return holds
  } finally {
    await end()
  }
}

/** All of them in a conversation that is opened again and read from its end to its start. */
async function holdsWhileReading(): Promise<[name: string, ms: number][]> {
  const messages = texts.map(([, text], index) => ({ ...message(text), id: `text-${index}` }))
  const script = { on: { get_messages: [{ reply: { data: { messages } } }] } }
  const { page, end } = await openWith(createHome(), script)
  try {
    const place = (index: number) => page.locator(`[data-scroll-anchor="text-${index}"]`)
    await place(texts.length - 1).waitFor({ state: 'attached' })
    const holds: [string, number][] = [['opening them', await longestHold(page)]]
    for (let index = texts.length - 1; index >= 0; index--) {
      await place(index).evaluate((element) => element.scrollIntoView())
      holds.push([`reading ${texts[index]![0]}`, await longestHold(page)])
    }
    return holds
  } finally {
    await end()
  }
}

/** Everything at once, as a broken agent writes it. */
async function holdWhileFlooded(): Promise<number> {
  const lines = (count: number, frame: (index: number) => object) =>
    Array.from({ length: count }, (_, index) => `${JSON.stringify(frame(index))}\n`).join('')
  const update = { type: 'text_delta', delta: 'word ' }
  const deltas = lines(120_000, () => ({ type: 'message_update', assistantMessageEvent: update }))
  const calls = lines(120_000, (index) => ({
    type: 'tool_execution_start',
    toolCallId: `call-${index}`,
    toolName: 'bash',
    args: { command: 'ls' },
  }))
  const run = [{ raw: deltas }, { raw: calls }, { wait: 'forever' }]
  const { page, end } = await openWith(createHome(), { on: { prompt: [[{ run }]] } })
  try {
    const composer = page.locator('textarea:visible').last()
    await composer.fill('Go')
    await longestHold(page)
    await composer.press('Enter')
    await page.waitForTimeout(FLOOD_MS)
    return await longestHold(page)
  } finally {
    await end()
  }
}

const longest = (holds: [string, number][]) =>
  holds.reduce((most, hold) => (hold[1] > most[1] ? hold : most))

export default async function measureHostileTexts(): Promise<Figure[]> {
  await buildIfChanged()
  const [streamedName, streamedMs] = longest(await holdsWhileStreaming())
  const [readName, readMs] = longest(await holdsWhileReading())
  return [
    atMost(
      `ms at most that a text holds the page as it streams: ${streamedName}`,
      streamedMs,
      1000,
    ),
    atMost(`ms at most that it does so later: ${readName}`, readMs, 1000),
    atMost('ms at most that a flood of events does so', await holdWhileFlooded(), 1000),
  ]
}
