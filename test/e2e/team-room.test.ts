import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { giveTasks, saveTeam, startTeam } from './live-team'
import {
  colorsAt,
  lookAt,
  type Place,
  type Point,
  pointOf,
  roomIsStill,
  watchRoom,
} from './room-probe'

const TESTER: Place = [-1.8, 0.8, 0.05]

/** A team of three, whose tasks each wait for a file of their name. */
async function openTeam(env: NodeJS.ProcessEnv = {}) {
  const { home, folder } = createProject()
  const settings = { theme: 'system', openToHomeOnLaunch: false }
  const app = await openApp({ home, folder, env, settings })
  const { page } = app
  await page.setViewportSize({ width: 900, height: 700 })
  await page.getByText(/Vell running/).waitFor()
  await startTeam(page, await saveTeam(page, 'Crew', ['Scout', 'Smith', 'Tester']))
  const tasks = { scout: 'Build', smith: 'Check', tester: 'Ship' }
  await giveTasks(
    app,
    Object.entries(tasks).map(([assignee, subject]) => ({
      subject,
      description: `run until [ -e ${subject} ]; do sleep 0.1; done`,
      assignee,
    })),
  )
  return { page, finish: (subject: string) => writeFileSync(join(folder, subject), '') }
}

async function openDashboard(page: Page) {
  await page.getByRole('button', { name: 'Team', exact: true }).first().click()
  await page.getByRole('tab', { name: 'Dashboard' }).click()
}

/** At the one point looked at, once nothing moves any more. */
async function stillColor(page: Page) {
  await roomIsStill(page)
  return page.evaluate(() => window.room.frames.at(-1)![0]!)
}

const stage = (page: Page, subject: string) =>
  page.getByRole('tabpanel').getByRole('button', { name: subject })

test('a running team is seen at work', { timeout: 300_000 }, async () => {
  const { page, finish } = await openTeam({ VELL_SHELL_SOFTWARE_3D: '1' })
  const warnings: string[] = []
  page.on('console', (message) => {
    const isOfDriver = message.text().includes('GL Driver Message')
    if (/warning|error/.test(message.type()) && !isOfDriver) warnings.push(message.text())
  })
  await page.emulateMedia({ colorScheme: 'dark' })
  await watchRoom(page)
  await openDashboard(page)
  const canvas = page.getByRole('img', { name: /3 teammates/ })
  await canvas.waitFor()
  await stage(page, 'Ship').waitFor()

  const ring = await Promise.all(
    Array.from({ length: 24 }, (_, index) => {
      const angle = (2 * Math.PI * index) / 24
      return pointOf(canvas, [-1.8 + 0.4 * Math.sin(angle), 0.02, 0.05 + 0.4 * Math.cos(angle)])
    }),
  )
  const greenPoints = async () =>
    (await colorsAt(page, ring, 3)).filter(
      ([red, green, blue]) => green > red + 40 && green > blue + 8,
    ).length
  expect(await greenPoints()).toBe(0)

  finish('Build')
  await page.getByText('1/3', { exact: true }).waitFor()
  await colorsAt(page, [], 3)
  // Half-way between the second and the third, where only the box passes.
  await lookAt(
    page,
    await Promise.all([-1.6, -1.5, -1.4, -1.3, -1.2].map((v) => pointOf(canvas, [-1.8, 1.6, v]))),
  )
  await page.evaluate(() => {
    window.room.speed = 0.1
  })
  finish('Check')
  await page.waitForFunction(() =>
    window.room.frames.some((colors) =>
      colors.some((color, at) =>
        color.some((part, index) => Math.abs(part - window.room.frames[0]![at]![index]!) > 60),
      ),
    ),
  )
  await page.evaluate(() => {
    window.room.speed = 1
  })
  expect(await greenPoints()).toBeGreaterThan(3)
  await canvas.click({ position: await pointOf(canvas, TESTER) })
  await page.getByRole('heading', { name: 'Tester' }).waitFor()

  // From here on it moves only when someone moves it.
  await page.emulateMedia({ colorScheme: 'dark', reducedMotion: 'reduce' })
  await openDashboard(page)
  await roomIsStill(page)
  const { x, y } = (await canvas.boundingBox())!
  const drag = async (from: Point, to: Point) => {
    await lookAt(page, [])
    await page.mouse.move(x + from.x, y + from.y)
    await page.mouse.down()
    await page.mouse.move(x + to.x, y + to.y)
    await page.mouse.up()
  }
  const tester = await pointOf(canvas, TESTER)
  await drag(tester, { x: tester.x + 5, y: tester.y })
  await page.waitForFunction(() => window.room.frames.length > 0)
  const zoomIn = page.getByRole('button', { name: 'Zoom in' })
  const button = (await zoomIn.boundingBox())!
  await drag({ x: button.x - x + 5, y: button.y - y + 5 }, tester)
  await roomIsStill(page)
  expect(await canvas.isVisible()).toBe(true)

  await page.getByRole('button', { name: 'Reset view' }).click()
  await zoomIn.dblclick()
  await roomIsStill(page)
  await canvas.hover({ position: await pointOf(canvas, TESTER, 1.15 ** 2) })
  await page.getByText('Tester · Ship').waitFor()

  const wall = [await pointOf(canvas, [0, 1.5, -4.5])]
  await lookAt(page, wall)
  await canvas.dblclick({ position: { x: 5, y: 5 } })
  const dark = await stillColor(page)
  await page.emulateMedia({ colorScheme: 'light', reducedMotion: 'reduce' })
  await eventually(async () => expect((await stillColor(page))[0]).toBeGreaterThan(dark[0] + 40))
  const light = await stillColor(page)
  expect(warnings).toEqual([])

  await canvas.evaluate((element: HTMLCanvasElement) => {
    const context = element.getContext('webgl2')!.getExtension('WEBGL_lose_context')!
    context.loseContext()
    Object.assign(window, { restore: () => context.restoreContext() })
  })
  await page.getByText('3D preview unavailable').waitFor()
  await lookAt(page, wall)
  await page.evaluate('restore()')
  await page.getByText('3D preview unavailable').waitFor({ state: 'detached' })
  await eventually(async () => expect(await stillColor(page)).toEqual(light))

  await lookAt(page, wall)
  for (let opened = 0; opened < 24; opened++) {
    await page.getByRole('tab', { name: 'Roles' }).click()
    await page.getByRole('tab', { name: 'Dashboard' }).click()
    await canvas.waitFor()
  }
  await eventually(async () => expect(await stillColor(page)).toEqual(light))
  expect(warnings).toEqual([])
})

test('without 3D the tasks still lead to the logs', { timeout: 120_000 }, async () => {
  const { page } = await openTeam()
  await page.evaluate(() => {
    const { getContext } = HTMLCanvasElement.prototype
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string) {
      return kind === '2d' ? getContext.call(this, kind) : null
    } as typeof getContext
  })
  await openDashboard(page)
  await page.getByText('3D preview unavailable').waitFor()
  await stage(page, 'Check').click()
  await page.getByRole('heading', { name: 'Smith' }).waitFor()
})

test('the running stage is in sight, and long subjects leave the roles their names', async () => {
  const app = await openApp({ ...createProject(), settings: { openToHomeOnLaunch: false } })
  const { page } = app
  await page.setViewportSize({ width: 900, height: 700 })
  await page.getByText(/Vell running/).waitFor()
  const roles = ['Architect', 'Senior Backend Developer', 'Smith', 'Tester', 'Writer']
  await startTeam(page, await saveTeam(page, 'Crew', roles))
  await giveTasks(
    app,
    roles.map((assignee) => ({
      subject: 'Work out how the checkout talks to the payment service, and write it down',
      description: assignee === 'Writer' ? 'run sleep 600' : 'list',
      assignee,
    })),
  )
  const chain = page.getByRole('region', { name: 'Task chain' })
  await chain.getByRole('button', { name: /In progress.*Writer/ }).waitFor()
  await eventually(async () => {
    const list = (await chain.getByRole('list').boundingBox())!
    const last = (await chain.getByRole('listitem').last().boundingBox())!
    expect(last.y + last.height).toBeLessThanOrEqual(list.y + list.height + 1)
  })
  const isCut = (name: Element) => name.scrollWidth > name.clientWidth
  expect(await chain.getByText(roles[1]!).evaluate(isCut)).toBe(false)
  await openDashboard(page)
  expect(await stage(page, 'Architect').getByText('Architect').evaluate(isCut)).toBe(false)
})

test('a saved team can be looked at and left again, once the room has loaded', {
  timeout: 120_000,
}, async () => {
  const { page } = await openApp({ env: { VELL_SHELL_SOFTWARE_3D: '1' } })
  await saveTeam(page, 'Crew', ['Scout', 'Smith', 'Tester'])
  const pair = await saveTeam(page, 'Pair', ['Scout', 'Smith'])
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.setBlockedURLs', { urls: ['*/team-room-canvas-*.js'] })
  await openDashboard(page)
  const failure = page.getByRole('alert')
  await failure.getByText('The 3D office could not be loaded').waitFor()

  const picker = page.getByRole('combobox', { name: 'Team shown' })
  expect(await picker.inputValue()).toBe('')
  await picker.selectOption(pair)
  await page.getByText('Preview · not running').waitFor()

  await failure.getByRole('button', { name: 'Retry' }).click()
  await failure.getByText('team-room-canvas').waitFor()
  await devtools.send('Network.setBlockedURLs', { urls: [] })
  await failure.getByRole('button', { name: 'Retry' }).click()
  await page.getByRole('img', { name: /2 teammates/ }).waitFor()
  await picker.selectOption({ label: 'No team' })
  await page.getByRole('img', { name: /0 teammates/ }).waitFor()
  await page.getByText(/Wake a team from the chat composer/).waitFor()
})
