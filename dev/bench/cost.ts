import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { buildIfChanged } from '../fresh-build'
import { createHome, type Launched, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, toKnow } from './support/figures'
import { processorSeconds } from './support/processor-time'

const TURNS = 900
const WORDS = 400
const WORD_MS = 20
const WATCH_MS = 8000
/** Nobody types any more, and the caret rests. */
const QUIET_MS = 12_000

const text = (value: string) => [{ type: 'text', text: value }]
const answer = (value: string) => ({
  type: 'message_end',
  message: { role: 'assistant', content: text(value), timestamp: Date.now() },
})

const words = Array.from({ length: WORDS }, (_, index) =>
  index % 40 === 39 ? `**end.**\n\n` : index % 9 === 8 ? `\`code${index}\` ` : `word${index} `,
)

const streamed = words.flatMap((delta) => [
  { wait: WORD_MS },
  { send: { type: 'message_update', assistantMessageEvent: { type: 'text_delta', delta } } },
])

const history = Array.from({ length: TURNS }, (_, turn) => [
  { type: 'message_start', message: { role: 'user', content: text(`Question ${turn}`) } },
  answer(`Answer ${turn}. ${'It goes on for a while, over a line or two. '.repeat(6)}`),
]).flat()

/** The same words at the same pace, for a terminal. */
const printer = `const words = ${JSON.stringify(words)}
const next = () => words.length ? (process.stdout.write(words.shift()), setTimeout(next, ${WORD_MS})) : console.log('All', 'printed')
next()`

/** Agents and shells do their own work; the application is asked what showing it costs. */
function isOther(id: number): boolean {
  try {
    return /cli\.js|printer\.js/.test(readFileSync(`/proc/${id}/cmdline`, 'utf8'))
  } catch {
    return true
  }
}

async function costOf(app: Launched, work: () => Promise<void>): Promise<number> {
  const start = Date.now()
  const before = processorSeconds(app.process.pid!, isOther)
  await work()
  const spent = processorSeconds(app.process.pid!, isOther) - before
  return (100_000 * spent) / (Date.now() - start)
}

async function allDrawn(page: Page, rows: number): Promise<void> {
  await page.waitForFunction(
    (count) =>
      document.querySelectorAll('.chat-row').length >= count &&
      document.querySelectorAll('.chat-row:empty').length === 0,
    rows,
    { polling: 500, timeout: 120_000 },
  )
}

export default async function measureCost(): Promise<Figure[]> {
  await buildIfChanged()
  const home = createHome()
  const script = join(home, 'script.json')
  const go = (name: string) => writeFileSync(join(home, name), '')
  const until = (name: string) => ({ wait: { file: join(home, name) } })
  const answerTo = (name: string) => [until(name), ...streamed, { send: answer(words.join('')) }]
  const run = [
    ...['first', 'first again'].flatMap(answerTo),
    until('history'),
    ...history.map((frame) => ({ send: frame })),
    ...['second', 'second again'].flatMap(answerTo),
    until('end'),
  ]
  writeFileSync(script, JSON.stringify({ on: { prompt: [[{ run }]] } }))
  writeFileSync(join(home, 'printer.js'), printer)
  const app = await launch({
    appDir: ROOT,
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false },
    env: { VELL_AGENT_SCRIPT: script },
  })
  try {
    const { page } = app
    const composer = page.getByRole('main').locator('textarea').last()
    const watch = () => page.waitForTimeout(WATCH_MS)
    await composer.fill('Go')
    await composer.press('Enter')
    await page.locator('.chat-live').waitFor()
    await page.waitForTimeout(QUIET_MS)
    const working = await costOf(app, watch)

    const stream = (name: string) =>
      costOf(app, async () => {
        go(name)
        await watch()
      })
    /** Twice, since the machine or the page may be at something else meanwhile. */
    const streamTwice = async (name: string) =>
      Math.min(await stream(name), await stream(`${name} again`))
    const alone = await streamTwice('first')

    go('history')
    await allDrawn(page, 2 * TURNS)
    await watch()
    const belowHistory = await streamTwice('second')

    await page.keyboard.press('Control+Backquote')
    const terminal = page.getByRole('region', { name: 'Terminal' })
    await terminal.locator('.xterm').click()
    await page.keyboard.type('node printer.js')
    const printed = await costOf(app, async () => {
      await page.keyboard.press('Enter')
      await watch()
    })
    await terminal.getByText('All printed').waitFor()
    go('end')
    return [
      toKnow('% of a core while an agent merely works', working),
      toKnow('% of a core while an answer streams', alone),
      toKnow('% of a core while a terminal prints the same', printed),
      atMost('times the cost of a terminal', alone / printed, 10),
      atMost(`cost below ${TURNS} turns over that below none`, belowHistory / alone, 2),
    ]
  } finally {
    await app.end()
  }
}
