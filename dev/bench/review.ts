import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { asRequest } from '../../main/base/current-request'
import { getGitConveyorStatus } from '../../main/git/conveyor-status'
import { practiceGh, publishOnGithub } from '../../test/gh'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, median, toKnow } from './support/figures'

const SHORT = 1000
const LONG = 100_000
const OPENINGS = 9
/** As often as the view looks in a minute. */
const LOOKS = 12
/** Long enough for a view that looks every five seconds to do so twice. */
const HIDDEN_MS = 11_000
const SETTINGS = '[user]\n\tname = Test\n\temail = test@example.com\n'

const lines = (count: number, text: string) =>
  Array.from({ length: count }, (_, line) => `const value${line} = ${text}(${line})\n`).join('')

/** A git on the search path that counts its calls. */
function countingGit(folder: string) {
  const log = join(folder, 'git-calls')
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  writeFileSync(join(folder, 'git'), `#!/bin/sh\necho "$*" >> '${log}'\nexec '${real}' "$@"\n`)
  chmodSync(join(folder, 'git'), 0o755)
  writeFileSync(log, '')
  return {
    count: () => readFileSync(log, 'utf8').split('\n').filter(Boolean).length,
    reset: () => writeFileSync(log, ''),
  }
}

function createRepository(home: string): { folder: string; remote: string } {
  writeFileSync(join(home, '.gitconfig'), SETTINGS)
  const folder = join(home, 'project')
  const remote = join(home, 'remote.git')
  mkdirSync(folder)
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: folder, env: { ...process.env, HOME: home }, stdio: 'ignore' })
  const write = (text: string) => {
    writeFileSync(join(folder, 'short.ts'), lines(SHORT, text))
    writeFileSync(join(folder, 'long.ts'), lines(LONG, text))
  }
  git('init', '--quiet', '--initial-branch', 'main')
  write('before')
  git('add', '.')
  git('commit', '--quiet', '--message', 'Start')
  publishOnGithub(git, { name: 'acme/project', remote })
  git('switch', '--quiet', '--create', 'topic')
  git('push', '--quiet', '--set-upstream', 'origin', 'topic')
  write('after')
  return { folder, remote }
}

/** Milliseconds until the lines stand in the page, and how many of them do. */
const openFile = (page: Page, name: string) =>
  page.evaluate(async (wanted) => {
    const headers = [...document.querySelectorAll<HTMLElement>('.diff-file-header > button')]
    const header = headers.find(({ textContent }) => textContent?.startsWith(wanted))!
    const start = performance.now()
    header.click()
    await Promise.resolve()
    const rows = document.querySelectorAll('.diff-line').length
    document.querySelector<HTMLElement>('.diff-scroller')?.getBoundingClientRect()
    const cost = performance.now() - start
    header.click()
    await new Promise(requestAnimationFrame)
    return { cost, rows }
  }, name)

async function measureOpening(page: Page) {
  const costs: Record<string, number[]> = { 'short.ts': [], 'long.ts': [] }
  let rows = 0
  for (let turn = 0; turn <= OPENINGS; turn++) {
    for (const name of Object.keys(costs)) {
      const opened = await openFile(page, name)
      rows = Math.max(rows, opened.rows)
      // The first time, the code itself is new to the page.
      if (turn > 0) costs[name]!.push(opened.cost)
    }
  }
  return { rows, short: median(costs['short.ts']!), long: median(costs['long.ts']!) }
}

export default async function measureReview(): Promise<Figure[]> {
  const home = createHome()
  try {
    const { folder, remote } = createRepository(home)
    const tools = join(home, 'tools')
    const gh = practiceGh(tools, { 'acme/project': remote })
    const git = countingGit(tools)
    process.env.PATH = [tools, process.env.PATH].join(delimiter)
    // As the page asks for it.
    const look = () => asRequest(() => getGitConveyorStatus(folder))
    await look()
    const children = git.count()
    for (let looks = 1; looks < LOOKS; looks++) await look()
    const lookups = gh.calls('pr list').length

    await buildIfChanged()
    const app = await launch({
      appDir: ROOT,
      home,
      folder,
      keepHome: true,
      settings: { openToHomeOnLaunch: false },
    })
    try {
      const { page } = app
      await page.getByText('Vell running').waitFor()
      await page.keyboard.press('Control+g')
      await page.getByRole('button', { name: /^long\.ts/ }).waitFor()
      const { rows, short, long } = await measureOpening(page)
      await page.evaluate(() => Object.defineProperty(document, 'hidden', { value: true }))
      await page.waitForTimeout(1000)
      git.reset()
      await page.waitForTimeout(HIDDEN_MS)
      return [
        atMost('git children a status', children, 10),
        atMost('questions to GitHub in a minute of looking', lookups, 1),
        atMost('git children while the window is hidden', git.count(), 0),
        atMost(`rows drawn of ${LONG} changed lines`, rows, 500),
        toKnow(`ms to open ${SHORT} changed lines`, short),
        atMost(`cost of opening ${LONG} changed lines over that`, long / short, 3),
      ]
    } finally {
      await app.end()
    }
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 10 })
  }
}
