import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, readCommands, readLog, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { BUILTIN_THEMES } from '../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../shared/themes/theme-vars'
import { eventually } from '../eventually'
import { openApp } from './app'
import { keepNotifications } from './desktop-notifications'

/** The application on one project after the other; the last is shown. */
async function openProjects(home: string, script: AgentScript, ...names: string[]) {
  const folders = names.map((name) => join(home, name))
  for (const folder of folders) mkdirSync(folder)
  const log = join(home, 'agent.log')
  const app = await openApp({
    home,
    folder: folders[0],
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv(script, log),
  })
  const { page } = app
  const projects = page.getByRole('navigation', { name: 'Project' })
  for (const [index, folder] of folders.entries()) {
    if (index > 0) {
      await page.getByRole('button', { name: 'Open project folder' }).click()
      await app.choosePath(folder)
    }
    await page.getByText(`Starts in ${names[index]}`).waitFor()
  }
  return {
    page,
    projects,
    sessions: page.getByRole('navigation', { name: 'Sessions' }),
    sidebar: page.getByRole('complementary'),
    dialog: page.getByRole('dialog'),
    /** The answers to dialogs that reached the agents, by project. */
    answers() {
      const entries = readLog(log)
      const projectOf = (pid: number) =>
        basename(String(entries.find((entry) => entry.event === 'start' && entry.pid === pid)?.cwd))
      return entries.flatMap(({ pid, command }) => {
        const { type, ...answer } = command ?? {}
        return type === 'extension_ui_response' ? [{ project: projectOf(pid), ...answer }] : []
      })
    },
    /** The commands of one type that reached an agent. */
    told: (type: string) => readCommands(log, type),
  }
}

async function prompt(page: Page, text: string): Promise<void> {
  await page.getByText(/Vell running/).waitFor()
  const composer = page.getByRole('main').getByRole('textbox')
  await composer.fill(text)
  await composer.press('Enter')
}

test('two projects ask at the same moment with the same id, and each gets its own answer', async () => {
  const home = createHome()
  const [ask, finish] = [join(home, 'ask'), join(home, 'finish')]
  const shades = Array.from({ length: 500 }, (_, at) => `Shade ${at}`)
  const options = ['Red', ...shades, 'Blue']
  const question = { id: 'colour', method: 'select', title: 'Which colour?', options }
  const run = [
    { wait: { file: ask } },
    { send: { type: 'extension_ui_request', ...question } },
    { wait: { file: finish } },
    { say: 'Painted.' },
  ]
  const { page, projects, sidebar, dialog, answers } = await openProjects(
    home,
    { on: { prompt: [{ run }] } },
    'garden',
    'meadow',
  )
  const notifications = await keepNotifications(page)
  const garden = projects.getByRole('button', { name: /^garden/ })
  const meadow = projects.getByRole('button', { name: /^meadow/ })
  await prompt(page, 'paint the fence')
  await meadow.getByLabel('Vell is working').waitFor()
  await garden.click()
  await sidebar.getByTitle('Vell is working in another workspace').waitFor()
  await prompt(page, 'paint the shed')
  await garden.getByLabel('Vell is working').waitFor()

  writeFileSync(ask, '')
  const elsewhere = sidebar.getByTitle('1 Vell prompt waiting in other workspaces')
  const inStatusBar = page.getByRole('contentinfo').getByText('1 Vell prompt waiting')
  await elsewhere.waitFor()
  await inStatusBar.waitFor()
  const waiting = { title: 'meadow', body: 'Vell is waiting for your approval.' }
  await eventually(async () => expect(await notifications.shown()).toContainEqual(waiting))
  await dialog.getByRole('button', { name: 'Red' }).click()
  await dialog.waitFor({ state: 'detached' })
  const toGarden = { project: 'garden', id: 'colour', value: 'Red' }
  await eventually(() => expect(answers()).toEqual([toGarden]))
  expect(await elsewhere.count()).toBe(1)

  await meadow.click()
  await dialog.getByRole('button', { name: '+ 2 more items' }).click()
  await dialog.getByRole('button', { name: 'Blue' }).click()
  const toMeadow = { project: 'meadow', id: 'colour', value: 'Blue' }
  await eventually(() => expect(answers()).toEqual([toGarden, toMeadow]))
  await inStatusBar.waitFor({ state: 'detached' })
  await page.getByText(/Vell running \(PID: \d+\)/).waitFor()
  await eventually(async () => expect(await notifications.shown()).not.toContainEqual(waiting))

  await sidebar.getByTitle(/Click to switch/).click()
  await sidebar.getByRole('button', { name: /^garden/ }).click()
  await elsewhere.waitFor({ state: 'detached' })
  writeFileSync(finish, '')
  await sidebar.getByTitle('Finished in the background in another workspace').waitFor()
})

test('tabs keep their order, sessions get names, and a working tab is not closed unasked', async () => {
  const home = createHome()
  const gate = join(home, 'open')
  writeFileSync(gate, '')
  const { page, projects, sessions, sidebar, dialog, told } = await openProjects(
    home,
    { on: { prompt: [{ run: [{ wait: { file: gate } }, { say: 'Done.' }] }] } },
    'one',
    'two',
    'three',
  )
  const order = () => projects.locator('.tab').allInnerTexts()
  expect(await order()).toEqual(['one', 'two', 'three'])
  const last = projects.getByRole('button', { name: /^three/ })
  await projects.getByRole('button', { name: /^one/ }).dragTo(last, {
    targetPosition: { x: (await last.boundingBox())!.width - 4, y: 10 },
  })
  await eventually(async () => expect(await order()).toEqual(['two', 'three', 'one']))
  await page.reload()
  await eventually(async () => expect(await order()).toEqual(['two', 'three', 'one']))

  const strip = projects.locator('.tab-strip')
  await strip.evaluate((element) => {
    element.style.maxWidth = '120px'
  })
  for (const name of ['one', 'two', 'three']) {
    await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
    const current = projects.locator('[data-current]', { hasText: name })
    await eventually(async () => {
      const [tab, frame] = [(await current.boundingBox())!, (await strip.boundingBox())!]
      expect(tab.x).toBeGreaterThanOrEqual(frame.x - 1)
      expect(tab.x + tab.width).toBeLessThanOrEqual(frame.x + frame.width + 1)
    })
  }

  const trigger = sidebar.getByTitle(/Click to switch/)
  await trigger.dblclick()
  await page.keyboard.type('3')
  await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
  await eventually(async () => expect(await order()).toEqual(['two', '3', 'one']))
  await page.getByText('Starts in one').waitFor()
  // A click beside the list must not find the page moved under the pointer.
  await trigger.click()
  const { x, y } = (await sidebar.getByRole('button', { name: 'Timeline' }).boundingBox())!
  await page.mouse.click(x + 9, y + 9)
  await page.getByText('Agent Timeline').waitFor()
  await trigger.click()
  await page.getByRole('button', { name: 'Chat', exact: true }).click()

  await prompt(page, 'list the files')
  await sidebar.getByRole('button', { name: /^list the files/ }).dblclick()
  await sidebar.getByRole('textbox', { name: 'Session name' }).fill('Survey')
  await page.keyboard.press('Enter')
  await eventually(() => expect(told('set_session_name')).toMatchObject([{ name: 'Survey' }]))
  await sidebar.getByRole('button', { name: /^Survey/ }).waitFor()
  await sessions.getByText('Survey').waitFor()

  rmSync(gate)
  await page.getByRole('button', { name: 'New session in this project' }).click()
  await page.getByText('list the files').first().waitFor({ state: 'detached' })
  await prompt(page, 'never ends')
  const working = sessions.getByRole('button', { name: /never ends/ })
  await working.getByLabel('Vell is working').waitFor()
  await working.click({ button: 'middle' })
  await dialog.getByText('Close session tab?').waitFor()
  // It answers the question; the turn goes on.
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await working.click({ button: 'middle' })
  await dialog.getByRole('button', { name: 'Close tab' }).click()
  await working.waitFor({ state: 'detached' })

  // On Linux the middle button also pastes what was last selected.
  await page.getByRole('main').getByText('list the files').first().dblclick()
  const message = page.getByRole('main').getByRole('textbox')
  await message.click()
  await sessions.getByText('Survey').click({ button: 'middle' })
  await sessions.getByText('Survey').waitFor({ state: 'detached' })
  expect(await message.inputValue()).toBe('')
})

test('a fork made in the middle of a turn is shown, and a compacted session counts less', async () => {
  const home = createHome()
  const gate = join(home, 'open')
  writeFileSync(gate, '')
  const answer = { run: [{ say: 'Word after word. '.repeat(30) }, { wait: { file: gate } }] }
  const { page, dialog } = await openProjects(home, { on: { prompt: [answer] } }, 'garden')
  const main = page.getByRole('main')
  const send = page.getByRole('button', { name: 'Send message' })
  for (const text of ['first', 'second']) {
    await prompt(page, text)
    await main.getByText(text, { exact: true }).waitFor()
    await send.waitFor()
  }
  const statusBar = page.getByRole('contentinfo')
  const used = async () => {
    const title = await statusBar.getByTitle(/^Context:/).getAttribute('title')
    return Number(/([\d,]+) \//.exec(title!)![1]!.replaceAll(',', ''))
  }
  await eventually(async () => expect(await used()).toBeGreaterThan(200))
  const before = await used()
  await statusBar.getByRole('button', { name: 'compact' }).click()
  await eventually(async () => expect(await used()).toBeLessThan(before))

  rmSync(gate)
  await prompt(page, 'third')
  await statusBar.getByText('streaming').waitFor()
  await page.getByRole('button', { name: 'Timeline' }).click()
  await main.getByText('Agent started processing').first().waitFor()
  const point = main.getByRole('listitem').filter({ hasText: /^third/ })
  await point.getByRole('button', { name: 'Fork' }).click()
  await dialog.getByText('Vell is still working').waitFor()
  await dialog.getByRole('button', { name: 'Fork anyway' }).click()
  await statusBar.getByText('streaming').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await main.getByText('second', { exact: true }).waitFor()
  await main.getByText('third', { exact: true }).waitFor({ state: 'detached' })
})

test('the window opens in its theme, without a flash of another', async () => {
  const { page } = await openApp({ settings: { openToHomeOnLaunch: false } })
  await page.addInitScript(() => {
    const seen = new Set<string>()
    Object.assign(window, { seen })
    const look = () => {
      if (document.body) seen.add(getComputedStyle(document.body).backgroundColor)
      requestAnimationFrame(look)
    }
    look()
  })
  // Both kinds, one after the other.
  for (const { id, file } of BUILTIN_THEMES.filter(({ id }) => /^(light|gruvbox)$/.test(id))) {
    await page.evaluate((theme) => window.vellDesktop.settings.save({ theme }), id)
    const colours = async () => {
      await page.reload()
      await page.waitForFunction(() => document.documentElement.style.fontSize !== '')
      return page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen])
    }
    await colours()
    const expected = await page.evaluate((colour) => {
      document.body.style.background = colour
      return getComputedStyle(document.body).backgroundColor
    }, resolveThemeVars(file)['--color-app']!)
    expect(await colours(), id).toEqual([expected])
  }
})
