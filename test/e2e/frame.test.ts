import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { scriptEnv } from '../../dev/agent/testing'
import { converse, settled } from '../../dev/conversation'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { dropFiles } from './drop'
import { storeSession } from './session-files'

const composer = (page: Page) => page.getByRole('main').getByRole('textbox')

/** Opens the application with the chat of a project ready to type into. */
async function openProject(name = 'first') {
  const { home, folder } = createProject({}, name)
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  const main = page.getByRole('main')
  await page.getByText('Vell running').waitFor()
  await composer(page).focus()
  return { page, main, keyboard: page.keyboard, home }
}

test('an agent’s question can be put aside and answered later, by keyboard alone', async () => {
  const { page, main, keyboard } = await openProject()
  const dialog = page.getByRole('dialog')
  const pressTab = async (times: number) => {
    for (let stop = 0; stop < times; stop++) await keyboard.press('Tab')
  }

  await keyboard.type('dialogs')
  await keyboard.press('Enter')
  // Whoever types on keeps the keys until they pause. The page's clock stands still meanwhile, or a
  // slow machine would make a pause between two keys.
  await page.evaluate(() => {
    const now = performance.now()
    performance.now = () => now
  })
  let typed = ''
  const typeOn = async () => {
    await keyboard.type('m')
    typed += 'm'
  }
  while (!(await dialog.isVisible())) await typeOn()
  for (let more = 0; more < 5; more++) await typeOn()
  expect(await composer(page).inputValue()).toBe(typed)
  await page.evaluate(() => Reflect.deleteProperty(performance, 'now'))
  await page.waitForFunction(() => document.activeElement?.matches('dialog'))
  // A key that was meant for something else answers nothing.
  await keyboard.press('Enter')
  await pressTab(3)
  await keyboard.press('Enter')
  await dialog.getByText('Go on?').waitFor()
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')

  const answer = dialog.getByRole('textbox', { name: 'Name a file' })
  await answer.waitFor()
  await keyboard.type('half ')
  // Text is selected by a drag that often ends beside the dialog.
  const { x, y } = (await answer.boundingBox())!
  const inside = { x: x + 9, y: y + 9 }
  const beside = { x: 5, y: 5 }
  for (const [from, to] of [
    [inside, beside],
    [beside, inside],
  ] as const) {
    await page.mouse.move(from.x, from.y)
    await page.mouse.down()
    await page.mouse.move(to.x, to.y)
    await page.mouse.up()
  }
  expect(await answer.isVisible()).toBe(true)
  await answer.press('End')
  await keyboard.press('Escape')
  await answer.waitFor({ state: 'hidden' })
  await keyboard.type('eanwhile')
  expect(await composer(page).inputValue()).toBe(`${typed}eanwhile`)
  await keyboard.press('Alt+o')
  await keyboard.type('and half')
  await keyboard.press('Enter')

  await dialog.getByRole('textbox', { name: 'Change this text' }).waitFor()
  await pressTab(2)
  await keyboard.press('Enter')
  await main.getByText('"half and half"').waitFor()
})

test('an agent’s question stays with its session and goes with it', async () => {
  const { page, main, keyboard } = await openProject()
  const question = page.getByRole('dialog').getByText('Pick a colour')
  await keyboard.type('dialogs')
  await keyboard.press('Enter')
  await question.waitFor()
  await keyboard.press('ControlOrMeta+n')
  await main.getByText('Your technical director').waitFor()
  await question.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'dialogs' }).first().click()
  await question.waitFor()

  await keyboard.press('Escape')
  const aside = page.getByRole('button', { name: 'Vell is waiting for an answer' })
  await aside.waitFor()
  const close = page.getByRole('button', { name: 'Close session tab' })
  await close.first().click()
  await eventually(async () => expect(await close.count()).toBe(1))
  await close.click()
  await page.getByRole('button', { name: 'Close tab', exact: true }).click()
  await aside.waitFor({ state: 'detached' })
})

test('a dropped folder opens as a project, and the palette leads back to a session', async () => {
  const { page, main, keyboard, home } = await openProject()
  const second = join(home, 'second')
  mkdirSync(second)
  const palette = page.getByRole('dialog', { name: 'Command palette' })
  await converse(page, 'remember the milk')

  await dropFiles(page, [second], { x: 700, y: 300 })
  await page.getByText('Starts in second').waitFor()

  await composer(page).focus()
  await keyboard.press('ControlOrMeta+k')
  await keyboard.type('milk first')
  await palette.getByRole('option', { name: 'remember the milk' }).waitFor()
  await keyboard.press('Enter')
  await main.getByText('remember the milk').first().waitFor()
  expect(await palette.count()).toBe(0)

  // Over a menu, too, the keys are for the palette.
  await page.locator('.tab-open').first().click({ button: 'right' })
  await page.getByRole('menuitem').first().waitFor()
  await keyboard.press('ControlOrMeta+k')
  await palette.waitFor()
  await page.getByRole('menuitem').first().waitFor({ state: 'detached' })
  await keyboard.type('/new')
  await keyboard.press('Enter')
  await main.getByText('remember the milk').first().waitFor({ state: 'detached' })
})

test('a draft and the place in a conversation outlast a visit to another view', async () => {
  const { page, main, keyboard } = await openProject()
  await converse(page, 'markdown')
  const scroller = main.locator('.chat-scroller')

  // Somebody who came to the end by hand sees it in a lower and a narrower window too.
  await page.setViewportSize({ width: 1300, height: 900 })
  await scroller.hover()
  await page.mouse.wheel(0, -200)
  await page.mouse.wheel(0, 5000)
  const toEnd = () =>
    scroller.evaluate((view) => view.scrollHeight - view.clientHeight - view.scrollTop)
  await eventually(async () => expect(await toEnd()).toBeLessThan(2))
  for (const width of [1300, 800, 1300]) {
    await page.setViewportSize({ width, height: 600 })
    await page.waitForFunction((width) => innerHeight === 600 && innerWidth === width, width)
    await settled(page)
    await eventually(async () => expect(await toEnd()).toBeLessThan(2))
  }

  // Whoever closes a pane by its button goes on writing.
  await keyboard.press('ControlOrMeta+g')
  await page.getByRole('button', { name: 'Close diff viewer' }).press('Enter')
  await page.locator('.diff-viewer').waitFor({ state: 'detached' })

  await scroller.evaluate((element) => element.scrollTo({ top: 150 }))
  await keyboard.type('a draft')

  await keyboard.press('ControlOrMeta+k')
  await keyboard.type('/fork')
  await keyboard.press('Enter')
  await composer(page).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  expect(await composer(page).inputValue()).toBe('a draft')
  expect(await scroller.evaluate(({ scrollTop }) => scrollTop)).toBe(150)

  // No key reaches the chat behind a dialog, where Escape would not close it.
  for (const key of ['Control+Shift+P', 'ControlOrMeta+f', 'Tab', 'Tab']) await keyboard.press(key)
  await keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // So does the field of a new name.
  const row = page.getByRole('complementary').getByRole('button', { name: /^markdown/ })
  await row.dblclick()
  const newName = page.getByRole('textbox', { name: 'Session name' })
  await newName.fill('Example')
  await newName.selectText()
  // Its menu takes the focus, and the field stays open.
  await page.evaluate(() => navigator.clipboard.writeText('Sample'))
  await newName.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Paste' }).click()
  await eventually(async () => expect(await newName.inputValue()).toBe('Sample'))
  await keyboard.press('Enter')
  await page.waitForFunction(() => document.activeElement?.matches('.composer-text'))

  // A button that goes with its own press leaves the keys to the draft.
  for (const name of ['Close sidebar', 'Show sidebar', 'Close session tab']) {
    await page.getByRole('button', { name }).first().click()
    await page.waitForFunction(() => document.activeElement?.matches('.composer-text'))
  }
})

test('a double click ends at the control where it began', async () => {
  const names = Array.from({ length: 60 }, (_, at) => `file${at + 10}.txt`)
  const { home, folder } = createProject(Object.fromEntries(names.map((name) => [name, name])))
  for (const [name, time] of Object.entries({ elm: new Date(), oak: new Date(0) }))
    storeSession(home, { name, cwd: folder, time, messages: [{ role: 'user', text: name }] })
  const gate = { file: join(home, 'go') }
  const touch = (name: string) => ({
    call: { name: 'bash', arguments: { command: `touch ${name}` } },
  })
  const run = [{ wait: gate }, touch('one'), touch('two')]
  const env = scriptEnv({ on: { prompt: [[{ run }]] } }, join(home, 'agent.log'))
  const { page } = await openApp({ home, folder, env, settings: { openToHomeOnLaunch: false } })
  const { mouse } = page
  const dialog = page.getByRole('dialog')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  /** Each further click comes as soon as the first one shows. */
  const clickQuickly = async (target: Locator, shown: Locator, times = 2) => {
    const { x, y, width, height } = (await target.boundingBox())!
    await mouse.click(x + width / 2, y + height / 2)
    await shown.waitFor()
    for (let clickCount = 2; clickCount <= times; clickCount++) {
      await mouse.down({ clickCount })
      await mouse.up({ clickCount })
    }
  }
  await page.getByText('Vell running').waitFor()

  const notes = page.getByRole('complementary').getByRole('button', { name: 'Notes' })
  await clickQuickly(notes, notes.and(page.locator('[aria-current]')))
  expect(await notes.getAttribute('aria-current')).toBe('page')
  await button('Chat').click()

  // Only a session that was already shown is renamed so.
  const session = page.getByRole('complementary').getByRole('button', { name: /^oak/ })
  await clickQuickly(session, page.getByRole('main').getByText('oak'))
  expect(await page.getByRole('textbox', { name: 'Session name' }).count()).toBe(0)

  await button('File tree').click()
  const tree = page.getByRole('tree')
  const { height } = (await tree.boundingBox())!
  const low = names[Math.floor((height - 30) / 24)]!
  const row = tree.getByRole('treeitem', { name: low })
  const id = await row.getAttribute('id')
  await clickQuickly(row, page.getByRole('textbox', { name: low }))
  expect(await tree.getAttribute('aria-activedescendant')).toBe(id)

  await page.locator('.composer-text').fill('work')
  await clickQuickly(button('Send message'), button('Stop generating'))
  writeFileSync(gate.file, '')
  await dialog.getByText('touch one').waitFor()
  await clickQuickly(button('Confirm'), dialog.getByText('touch two'), 3)
  // Nor does the next key answer.
  await page.keyboard.press('Space')
  expect(await dialog.innerText()).toContain('touch two')
})

test('a menu cuts what the clipboard takes, and pastes into the field it was opened on', async () => {
  const { page, keyboard } = await openProject()
  const openMenu = async () => {
    await page.evaluate(() => {
      const opens = { bubbles: true, cancelable: true, clientX: 9, clientY: 9 }
      document.activeElement!.dispatchEvent(new MouseEvent('contextmenu', opens))
    })
    await page.getByRole('menuitem').first().waitFor()
  }
  const choose = async (item: string) => {
    await openMenu()
    await page.getByRole('menuitem', { name: item }).click()
  }
  await keyboard.type('one two')
  await keyboard.press('ControlOrMeta+Shift+ArrowLeft')
  await openMenu()
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await eventually(async () => expect(await composer(page).inputValue()).toBe('one '))

  await keyboard.press('ControlOrMeta+a')
  await choose('Paste')
  await eventually(async () => expect(await composer(page).inputValue()).toBe('two'))

  // Fields that the page draws from its state take it up as typed, however long it is.
  await keyboard.press('ControlOrMeta+k')
  await keyboard.type('/new')
  await keyboard.press('ControlOrMeta+a')
  await choose('Paste')
  await page.getByText('No matches').waitFor()
  await keyboard.press('Escape')
  await page.evaluate(() => navigator.clipboard.writeText('line\n'.repeat(5000)))
  await keyboard.press('ControlOrMeta+a')
  await keyboard.press('Delete')
  await keyboard.type('new')
  await keyboard.press('ControlOrMeta+a')
  await choose('Paste')
  await eventually(async () => expect(await composer(page).inputValue()).toHaveLength(25_000))
  // What is too long to be typed can't be undone, and mixes with nothing that can.
  for (const _ of ['new', 'Delete']) await keyboard.press('ControlOrMeta+z')
  expect(await composer(page).inputValue()).toHaveLength(25_000)
  await composer(page).fill('two')

  await keyboard.press('ControlOrMeta+a')
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('Refused'))
  })
  await choose('Cut')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await keyboard.press('End')
  await keyboard.type('!')
  expect(await composer(page).inputValue()).toBe('two!')
})

test('Tab reaches all that can be used, and shows where it is', async () => {
  const { page, main, keyboard } = await openProject()
  await converse(page, 'markdown')
  /** Goes round the page once; answers what Tab passed over or left unmarked. */
  const goRound = async () => {
    await page.evaluate(() => {
      ;(document.activeElement as HTMLElement).blur()
      for (const stop of document.querySelectorAll('[data-stop]')) stop.removeAttribute('data-stop')
    })
    const isNew = () =>
      page.evaluate(() => {
        const stop = document.activeElement as HTMLElement
        if ('stop' in stop.dataset) return false
        const { outlineStyle } = getComputedStyle(stop)
        // In a text the caret shows it.
        const isMarked = outlineStyle !== 'none' || stop.matches('textarea, body')
        const { x, y, width, height } = stop.getBoundingClientRect()
        const seen = document.elementFromPoint(x + width / 2, y + height / 2)
        const isCovered = seen && !stop.contains(seen) && !seen.contains(stop)
        stop.dataset.stop = isCovered ? 'covered' : isMarked ? 'marked' : 'unmarked'
        return true
      })
    do await keyboard.press('Tab')
    while (await isNew())
    return page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea')]
        .filter((control) => control.checkVisibility({ visibilityProperty: true }))
        .filter((control) => !control.matches(':disabled, [inert] *'))
        .filter(({ dataset }) => dataset.stop !== 'marked')
        .map(({ outerHTML }) => outerHTML),
    )
  }
  // What comes late, while it goes round, is passed over.
  await eventually(() => expect(goRound()).resolves.toEqual([]))
  await page.getByRole('button', { name: 'View all' }).click()
  await main.getByRole('searchbox').waitFor()
  await eventually(() => expect(goRound()).resolves.toEqual([]))
  await keyboard.press('ControlOrMeta+Comma')
  await main.getByText('Custom Models').waitFor()
  await eventually(() => expect(goRound()).resolves.toEqual([]))
})

test('a view that fails says why and takes nobody with it, and can be tried again', async () => {
  const { page, main } = await openProject()
  // The code of a view is fetched when it is first shown; here it doesn't come the first time.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.setBlockedURLs', { urls: ['*/notes-panel-*.js'] })
  const failure = main.getByRole('alert')
  const retry = failure.getByRole('button', { name: 'Retry' })
  await page.getByRole('button', { name: 'Notes' }).click()
  await failure.getByText('Failed to render content').waitFor()
  await failure.getByText('notes-panel').waitFor()
  await devtools.send('Network.setBlockedURLs', { urls: [] })
  await retry.click()
  await main.getByRole('heading', { name: 'Notes' }).waitFor()

  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await devtools.send('Network.setBlockedURLs', { urls: ['*/terminal-session-*.js'] })
  await page.keyboard.press('Control+Backquote')
  await failure.getByText('terminal-session').waitFor()
  await devtools.send('Network.setBlockedURLs', { urls: [] })
  await retry.click()
  await page.getByRole('region', { name: 'Terminal' }).getByRole('textbox').waitFor()
})
