/*
 * Times how long the application's terminal takes to draw 50 MB against a bare pty that discards
 * the same output, then checks for lost characters and for the delay after Ctrl+C. Numbered
 * prompts tell when a command is over: each wait is for the next number, so the commands must run
 * in exactly this order.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import type { Page } from 'playwright-core'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, toKnow } from './support/figures'

const LINES = 25_000_000
const ROUNDS = 2
/**
 * Each line of yes is y and a newline, two bytes, so 25,000,000 lines make 50,000,000 bytes.
 */
const FLOOD = `yes | head -c ${LINES * 2}`

/** How long a reader takes that does nothing with what it reads. */
async function readBare(): Promise<number> {
  const start = performance.now()
  const shell = spawn('/bin/sh', ['-c', FLOOD], { cols: 80, rows: 24 })
  shell.onData(() => {})
  await new Promise((resolve) => shell.onExit(resolve))
  return performance.now() - start
}

/** Counts what reaches the page, in characters. */
async function watch(page: Page): Promise<void> {
  await page.evaluate(() => {
    const counts = window as unknown as { received: number }
    counts.received = 0
    window.vellDesktop.terminal.onData(({ data }) => {
      counts.received += data.length
    })
  })
}

/**
 * Looks only at the rows now on screen, every 100 ms, so the times measured with it are that
 * coarse.
 */
const shows = (page: Page, text: string) =>
  page.waitForFunction(
    (wanted) => document.querySelector('.xterm-rows')?.textContent?.includes(wanted),
    text,
    { polling: 100, timeout: 300_000 },
  )

export default async function measureTerminal(): Promise<Figure[]> {
  await buildIfChanged()
  const home = createHome()
  // Bash expands the quoted PS1 anew for each prompt, so the shell shows ready1, then ready2 and
  // so on.
  writeFileSync(join(home, '.bashrc'), "PS1='ready$((++count)) '\n")
  const app = await launch({
    appDir: ROOT,
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false },
    env: { SHELL: '/bin/bash' },
  })
  try {
    const { page } = app
    const { keyboard } = page
    await page.locator('textarea:visible').first().waitFor()
    await keyboard.press('Control+Backquote')
    await page.locator('.xterm.focus').waitFor()
    await shows(page, 'ready1')
    await watch(page)

    // What else runs on the machine can only make it look slower.
    let bare = 0
    let ratio = Number.POSITIVE_INFINITY
    for (let round = 0; round < ROUNDS; round++) {
      bare = await readBare()
      await keyboard.type(FLOOD)
      const start = performance.now()
      await keyboard.press('Enter')
      await shows(page, `ready${round + 2}`)
      ratio = Math.min(ratio, (performance.now() - start) / bare)
    }
    // Read before the endless yes below adds more. The pty sends each newline as two characters,
    // so two rounds bring at least 150,000,000; echo and prompts come on top, hence the floor of
    // zero.
    const received = await page.evaluate(() => (window as unknown as { received: number }).received)

    await keyboard.type('yes\n')
    await new Promise((resolve) => setTimeout(resolve, 3000))
    const interrupted = performance.now()
    await keyboard.press('Control+C')
    // The two floods used up ready2 and ready3, so the prompt after the interrupt is ready4.
    await shows(page, `ready${ROUNDS + 2}`)
    return [
      toKnow('ms for 50 MB that nobody draws', bare),
      atMost('times that until the terminal has drawn them', ratio, 3),
      atMost(
        'characters of them lost on the way',
        Math.max(0, ROUNDS * LINES * 'y\r\n'.length - received),
        0,
      ),
      atMost('seconds from Ctrl+C to the prompt', (performance.now() - interrupted) / 1000, 1),
    ]
  } finally {
    await app.end()
  }
}
