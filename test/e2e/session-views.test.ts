import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { storeSession } from './session-files'

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000)
const says = (text: string) => [
  { role: 'user' as const, text },
  { role: 'assistant' as const, text: 'Done.' },
]

function createProjects() {
  const home = createHome()
  const [shop, blog] = ['shop', 'blog'].map((name) => join(home, name)) as [string, string]
  for (const folder of [shop, blog]) mkdirSync(folder)
  return { home, shop, blog }
}

test('a session is found, tagged, put away and opened again; another is deleted', async () => {
  const { home, shop, blog } = createProjects()
  storeSession(home, { name: 'one', cwd: shop, time: minutesAgo(5), messages: says('Sell milk') })
  storeSession(home, { name: 'two', cwd: blog, time: minutesAgo(9), messages: says('Write news') })
  const old = storeSession(home, {
    name: 'three',
    cwd: blog,
    time: minutesAgo(70),
    messages: says('Draw a logo'),
  })
  const { page } = await openApp({ home, folder: shop, settings: { openToHomeOnLaunch: false } })
  await page.getByRole('button', { name: 'View all' }).click()
  const main = page.getByRole('main')
  const rows = main.locator('.session-entry')
  const news = rows.filter({ hasText: 'Write news' })
  const chooseFor = async (row: typeof news, entry: string) => {
    await row.getByRole('button', { name: 'Session actions' }).click()
    await row.getByRole('menuitem', { name: entry }).click()
  }
  await main.getByText('3 sessions · 2 projects').waitFor()

  await main.getByRole('searchbox').fill('BLOG')
  await eventually(async () => expect(await rows.count()).toBe(2))
  await news.hover()
  await news.getByRole('button', { name: 'Add tag' }).click()
  await page.keyboard.type(' #Weekly ')
  await page.keyboard.press('Enter')
  await news.getByRole('button', { name: 'Remove tag weekly' }).waitFor()

  await chooseFor(news, 'Archive')
  await news.waitFor({ state: 'detached' })
  await main.getByRole('button', { name: 'Archived (1)' }).click()
  await news.getByText('archived').waitFor()

  await chooseFor(rows.filter({ hasText: 'Draw a logo' }), 'Delete...')
  await main.getByRole('button', { name: 'Delete', exact: true }).click()
  await eventually(async () => expect(await rows.count()).toBe(1))
  expect(existsSync(old)).toBe(false)

  await chooseFor(news, 'Unarchive')
  await news.getByText('archived').waitFor({ state: 'detached' })
  await news.locator('button[aria-haspopup]:focus').waitFor()
  await news.getByText('10m ago').or(news.getByText('9m ago')).click()
  await page.locator('.chat-user-text').getByText('Write news').waitFor()
})

test('a long session can be read from its first message and exported whole', async () => {
  const { home, shop } = createProjects()
  storeSession(home, { name: 'other', cwd: shop, time: minutesAgo(5), messages: says('Sell milk') })
  const lines = Array.from({ length: 250 }, (_, index) => `Line ${index + 1} of it`)
  storeSession(home, {
    name: 'long',
    cwd: shop,
    messages: lines.map((text, index) => ({ role: index % 2 ? 'assistant' : 'user', text })),
  })
  const app = await openApp({ home, folder: shop, settings: { openToHomeOnLaunch: false } })
  const { page } = app
  await page.getByRole('button', { name: 'Show all messages' }).click()
  const history = page.getByRole('region', { name: 'Session history' })
  const linesIn = (text: string) => text.match(/Line \d+ of it/g) ?? []

  const read: string[] = []
  for (const position of ['1 / 3', '2 / 3', '3 / 3']) {
    await history.locator('footer').getByText(position).waitFor()
    read.push(...linesIn(await history.locator('.session-history-messages').innerText()))
    if (position !== '3 / 3') await history.getByRole('button', { name: 'Next' }).click()
  }
  expect(read).toEqual(lines)
  expect(await history.getByRole('button', { name: 'Next' }).isDisabled()).toBe(true)

  const file = join(home, 'long.md')
  await history.getByRole('button', { name: 'Export all messages' }).click()
  await app.choosePath(file)
  await history.getByRole('status').getByText(`Exported to ${file}`).waitFor()
  expect(linesIn(readFileSync(file, 'utf8'))).toEqual(lines)

  await page.getByRole('complementary').getByText('Sell milk').click()
  await history.locator('.session-history-messages').getByText('Sell milk').waitFor()
})

test('a session of another project opens there, and no two projects share a folder', async () => {
  const { home, folder } = createProject()
  const other = join(home, 'other')
  mkdirSync(other)
  const log = join(home, 'agent.log')
  storeSession(home, {
    name: 'oak',
    cwd: other,
    messages: [
      { role: 'user', text: 'plant an oak' },
      { role: 'assistant', text: 'It grows.' },
    ],
  })
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv({ on: { fork: [{ reply: { success: false, error: 'No room' } }] } }, log),
  })
  const { page } = app
  const places = () =>
    page.evaluate(async () => {
      const { list, getActive } = window.vellDesktop.workspace
      return { all: (await list()).map(({ path }) => path), shown: (await getActive())?.path }
    })
  await page.getByText(/running \(PID/).waitFor()
  await page.getByRole('button', { name: 'Timeline' }).click()
  await page.locator('.timeline-tree').getByText('plant an oak').click()
  await page.getByRole('main').getByText('It grows.').waitFor()
  expect((await places()).shown).toBe(other)
  expect(readLog(log).findLast((entry) => 'args' in entry)).toMatchObject({ cwd: other })
  await page.getByRole('button', { name: 'Timeline' }).click()
  await page.getByTitle('Fork a new session from this message').click()
  await page.getByText('Could not branch from this message: No room').waitFor()

  await page.locator('.workspace-trigger').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Change folder…' }).click()
  await app.choosePath(folder)
  await eventually(async () => expect((await places()).shown).toBe(folder))
  expect((await places()).all.sort()).toEqual([other, folder].sort())
})
