import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { converse } from '../../dev/conversation'
import { createHome } from '../../dev/launch'
import { createProject, openApp } from './app'
import { storeSession } from './session-files'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

/** How often the statistics have moved what stands below them, in sight. */
const jumps = (page: Page) =>
  page.evaluate(async () => {
    let count = 0
    const observer = new PerformanceObserver((list) => {
      const shifts = list.getEntries() as (PerformanceEntry & { sources: { node?: Element }[] })[]
      const moved = shifts.flatMap(({ sources }) => sources)
      count += moved.filter(({ node }) => node?.matches?.('.home-recent')).length
    })
    observer.observe({ type: 'layout-shift', buffered: true })
    await new Promise((resolve) => setTimeout(resolve, 100))
    return count
  })

const goHome = (page: Page) => page.getByRole('button', { name: 'Home', exact: true }).click()

test('from the home screen into a folder, a session and back, and the statistics count it', async () => {
  const home = createHome()
  mkdirSync(join(home, 'project'))
  const app = await openApp({ home })
  const { page } = app
  // The lists wait half a second for the statistics, which a busy machine may exceed.
  await page.addStyleTag({ content: '.home-recent.late { animation-delay: 60s }' })
  const messages = async () => {
    await goHome(page)
    const card = page.locator('.stats-card').filter({ hasText: 'Messages' })
    return Number(await card.getByRole('definition').innerText())
  }

  await page.getByText('Pick a folder first').waitFor()
  expect(await page.locator('.stats').count()).toBe(0)
  await page.getByRole('button', { name: 'Open Folder' }).click()
  await app.choosePath(join(home, 'project'))
  await page.getByText('Pick a project and describe what you want done.').waitFor()

  await goHome(page)
  await page.getByRole('button', { name: 'New Session In project' }).click()
  await converse(page, 'remember the milk')
  const first = await messages()
  expect(first).toBeGreaterThan(0)

  await page.getByRole('button', { name: 'remember the milk project' }).click()
  await converse(page, 'and the bread')
  expect(await messages()).toBeGreaterThan(first)
  expect(await jumps(page)).toBe(0)
})

test('a prompt without a project leads to the choice of one, and waits for it', async () => {
  const { page } = await openApp()
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  const composer = page.getByPlaceholder('Ask Vell anything')
  await composer.fill('help')
  await composer.press('Enter')
  await page.getByRole('status').filter({ hasText: 'Open a project first' }).waitFor()
  await page.getByRole('button', { name: /^No project .*vell-corvane-/ }).click()
  await page.getByText('Pick a project and describe what you want done.').waitFor()
  expect(await composer.inputValue()).toBe('help')
})

test('an agent that doesn’t start says why at home, and starts there once it can', async () => {
  const { home, folder } = createProject()
  const script = join(home, 'script.json')
  writeFileSync(script, JSON.stringify({ start: [{ stderr: 'No key ring\n' }, { exit: 1 }] }))
  const { page } = await openApp({ home, folder, env: { VELL_AGENT_SCRIPT: script } })
  const alert = page.getByRole('alert')

  await page.getByRole('button', { name: 'New Session In project' }).click()
  await page.getByText('Vell error').waitFor()
  await goHome(page)
  await alert.getByText('No key ring').waitFor()

  writeFileSync(script, '{}')
  await alert.getByRole('button', { name: 'Retry' }).click()
  await alert.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: /^project .* last$/ }).click()
  await converse(page, 'remember the milk')
})

test('every day has its place on the heat map, also those of 23 and 25 hours', async () => {
  // Where the clocks change at midnight.
  const zone = 'America/Santiago'
  const dayOf = new Intl.DateTimeFormat('en-CA', { timeZone: zone })
  const offset = new Intl.DateTimeFormat('en', { timeZone: zone, timeZoneName: 'longOffset' })
  const offsetAt = (time: number) => offset.format(time).split('GMT')[1]
  const now = Date.now()
  // More than a year back: two changes of one kind can be 371 days apart.
  const changes = Array.from({ length: 380 }, (_, day) => now - day * DAY_MS).filter(
    (time) => offsetAt(time) !== offsetAt(time - DAY_MS),
  )
  // One message in every hour around them.
  const times = changes
    .flatMap((change) => Array.from({ length: 96 }, (_, hour) => change + (hour - 60) * HOUR_MS))
    .filter((time) => time < now)
  const expected = new Map<string, number>()
  for (const time of times) {
    const day = dayOf.format(time)
    expected.set(day, (expected.get(day) ?? 0) + 1)
  }
  expect([...expected.values()]).toEqual(expect.arrayContaining([23, 25]))

  const home = createHome()
  storeSession(home, {
    name: 'hourly',
    cwd: home,
    messages: times.map((time) => ({ role: 'user', text: 'Still there?', time: new Date(time) })),
  })
  const { page } = await openApp({ home, env: { TZ: zone } })
  const cells = page.locator('.heatmap-day')
  await cells.first().waitFor()
  const titles = await cells.evaluateAll((all) => all.map((cell) => cell.getAttribute('title')))

  const shown = titles.flatMap((title, place) =>
    title ? { date: title.slice(0, 10), title, row: place % 7 } : [],
  )
  expect(shown).toHaveLength(365)
  const last = Date.parse(dayOf.format(now))
  for (const [index, { date, title, row }] of shown.entries()) {
    const day = new Date(last - (364 - index) * DAY_MS)
    expect(date).toBe(day.toISOString().slice(0, 10))
    expect(title).toBe(`${date} — ${expected.get(date) ?? 0} messages`)
    expect(row).toBe(day.getUTCDay())
  }
})
