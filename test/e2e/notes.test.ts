import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { converse } from '../../dev/conversation'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'

test('a text from the chat becomes a note, which a later run puts into a prompt', async () => {
  const { home, folder } = createProject()
  const open = (keepHome: boolean) =>
    openApp({ home, keepHome, folder, settings: { openToHomeOnLaunch: false } })

  const first = await open(true)
  const { page } = first
  await page.getByRole('button', { name: 'Thinking effort' }).waitFor()
  await converse(page, 'Explain the **project**')
  await page.getByRole('main').getByText('Explain the').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Add message to notes' }).click()
  // The form is loaded when it is first shown.
  await page.getByLabel('Tags').waitFor()
  await page.keyboard.type('Explain')
  await page.getByLabel('Tags').fill('#Start, start, first')
  await page.getByRole('button', { name: 'Timeline' }).click()
  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  const save = page.getByRole('button', { name: 'Save' })

  const file = join(first.dataDir, 'notes.json')
  mkdirSync(join(file, 'in the way'), { recursive: true })
  await save.press('Enter')
  await page
    .getByRole('alert')
    .getByText(/^EISDIR/)
    .waitFor()
  expect(await page.getByLabel('Prompt / Command').inputValue()).toBe('Explain the **project**')
  rmSync(file, { recursive: true })
  await save.press('Enter')
  await page.getByRole('button', { name: 'Edit note' }).waitFor()
  const card = page.getByTitle('View note')
  await card.press('Enter')
  await page.getByRole('button', { name: 'Back' }).press('Enter')
  expect(await card.evaluate((button) => button === document.activeElement)).toBe(true)

  // One that a search brings back only later leaves the keys where they are.
  const search = page.getByPlaceholder('Search title, body, or tag')
  await search.fill('first')
  await page.getByRole('button', { name: 'Edit note' }).click()
  await page.getByLabel('Tags').fill('start')
  await save.click()
  await card.waitFor({ state: 'detached' })
  await search.fill('')
  await card.waitFor()
  expect(await search.evaluate((field) => field === document.activeElement)).toBe(true)
  await card.click()
  await first.close()

  const { page: later } = await open(false)
  await later.getByRole('button', { name: 'Thinking effort' }).waitFor()
  const composer = later.getByPlaceholder('Ask Vell anything')
  await composer.fill('Please: ')
  await later.keyboard.press('Control+Shift+P')
  await later.getByRole('dialog').waitFor()
  await later.keyboard.type('start')
  await later.getByRole('option', { name: 'Explain' }).waitFor()
  await later.keyboard.press('Enter')
  await eventually(async () =>
    expect(await composer.inputValue()).toBe('Please: Explain the **project**'),
  )
  await later.keyboard.press('Enter')
  await later.getByRole('main').getByText('Please: Explain the').first().waitFor()
})
