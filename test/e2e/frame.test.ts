import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { converse } from '../../dev/conversation'
import { createHome } from '../../dev/launch'
import { openApp } from './app'

const composer = (page: Page) => page.getByRole('main').getByRole('textbox')

/** Drags a folder from the desktop. */
async function drop(page: Page, target: Locator, folder: string): Promise<void> {
  const { x, y, width, height } = (await target.boundingBox())!
  const devtools = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devtools.send('Input.dispatchDragEvent', {
      type,
      x: x + width / 2,
      y: y + height / 2,
      data: { items: [], files: [folder], dragOperationsMask: 1 },
    })
  }
  await devtools.detach()
}

test('an agent’s question can be put aside and answered later, by keyboard alone', async () => {
  const home = createHome()
  const { page } = await openApp({
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false },
  })
  const { keyboard } = page
  const dialog = page.getByRole('dialog')
  const pressTab = async (times: number) => {
    for (let stop = 0; stop < times; stop++) await keyboard.press('Tab')
  }

  await composer(page).fill('dialogs')
  await keyboard.press('Enter')
  await dialog.getByText('Pick a colour').waitFor()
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
  await keyboard.press('Escape')
  await answer.waitFor({ state: 'hidden' })
  await keyboard.type('meanwhile')
  expect(await composer(page).inputValue()).toBe('meanwhile')
  await keyboard.press('Alt+o')
  await keyboard.type('and half')
  await keyboard.press('Enter')

  await dialog.getByRole('textbox', { name: 'Change this text' }).waitFor()
  await pressTab(2)
  await keyboard.press('Enter')
  await page.getByRole('main').getByText('"half and half"').waitFor()
})

test('a dropped folder opens as a project, and the palette leads back to a session', async () => {
  const home = createHome()
  const [first, second] = ['first', 'second'].map((name) => join(home, name)) as [string, string]
  for (const folder of [first, second]) mkdirSync(folder)
  const { page } = await openApp({
    home,
    folder: first,
    settings: { openToHomeOnLaunch: false },
  })
  const { keyboard } = page
  const main = page.getByRole('main')
  const palette = page.getByRole('dialog', { name: 'Command palette' })
  await converse(page, 'remember the milk')

  await drop(page, composer(page), second)
  await main.getByText('second').waitFor()

  await composer(page).focus()
  await keyboard.press('Control+k')
  await keyboard.type('milk first')
  await palette.getByRole('option', { name: 'remember the milk' }).waitFor()
  await keyboard.press('Enter')
  await main.getByText('remember the milk').first().waitFor()
  expect(await palette.count()).toBe(0)

  await keyboard.press('Control+k')
  await keyboard.type('/new')
  await keyboard.press('Enter')
  await main.getByText('remember the milk').first().waitFor({ state: 'detached' })
})
