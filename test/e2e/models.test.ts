import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createProject, openApp } from './app'
import { needsNoAgentElsewhere } from './installed-agents'

const openSettings = (page: Page) =>
  page.getByRole('button', { name: 'Settings', exact: true }).first().click()

test('a model of one’s own reaches the composer, and the report holds no key', async (context) => {
  await needsNoAgentElsewhere(context)
  const { home, folder } = createProject()
  const file = join(home, '.vell/agent/models.json')
  mkdirSync(dirname(file), { recursive: true })
  const old = { apiKey: 'sk-old', headers: { 'x-team': '7' }, models: [] }
  writeFileSync(file, JSON.stringify({ version: 3, providers: { old } }))
  writeFileSync(join(home, '.vell/.env'), 'MY_KEY=sk-hidden\n')
  // The installed release: it alone tells which models it ships with.
  const settings = { openToHomeOnLaunch: false, vellExecutablePath: 'vell' }
  const { page } = await openApp({ home, folder, settings })
  await page.getByText(/Vell running/).waitFor()

  await openSettings(page)
  const cards = page.locator('.provider-card')
  await cards
    .first()
    .getByLabel(/^apiKey/)
    .fill('')
  await page.getByRole('button', { name: 'Add provider' }).click()
  await cards
    .last()
    .getByLabel(/^provider-key/)
    .fill('mine')
  await cards
    .last()
    .getByLabel(/^apiKey/)
    .fill('$MY_KEY')
  await cards.last().getByRole('button', { name: 'Add model' }).click()
  await cards.last().getByLabel('model id (required)').fill('m-1')
  await cards.last().getByLabel('name', { exact: true }).fill('My own model')
  const size = cards.last().getByRole('spinbutton').first()
  await size.fill('128000')
  await size.hover()
  await page.mouse.wheel(0, -100)
  // Unsaved rows outlive the screen.
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await openSettings(page)
  await page.getByRole('button', { name: 'Save models.json' }).click()
  await page.getByRole('button', { name: /Restart Vell to apply/ }).click()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    version: 3,
    providers: {
      old: { headers: { 'x-team': '7' }, models: [] },
      mine: {
        api: 'openai-completions',
        apiKey: '$MY_KEY',
        models: [{ id: 'm-1', name: 'My own model', contextWindow: 128000 }],
      },
    },
  })
  await page.getByText('Not configured (1)').waitFor()

  await page.getByRole('button', { name: 'Diagnostics' }).first().click()
  await page.getByText('env var set ($MY_KEY)').waitFor()
  await page
    .getByRole('region', { name: 'Diagnostics' })
    .getByRole('button', { name: 'Copy' })
    .click()
  const report = await page.evaluate(() => window.vellDesktop.diagnostics.get())
  expect(JSON.stringify(report)).not.toMatch(/sk-(old|hidden)/)

  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await page.getByText(/Vell running/).waitFor()
  await page.getByRole('button', { name: 'Select model' }).click()
  await page.getByRole('option', { name: 'My own model' }).waitFor()
})

test('a broken file is left alone until it is mended, and a wrong agent is reported', async () => {
  const { home, folder } = createProject()
  const file = join(home, '.qor/agent/models.yml')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, 'providers: [unclosed')
  const { page } = await openApp({
    home,
    folder,
    settings: { vellExecutablePath: join(home, 'nowhere/qor'), vellEngine: 'qor' },
  })
  await openSettings(page)
  await page.getByText('Could not load models.yml safely').waitFor()
  expect(await page.getByRole('button', { name: /^Save models/ }).count()).toBe(0)
  expect(readFileSync(file, 'utf8')).toBe('providers: [unclosed')
  // Once this is answered, no earlier request can find the file mended before the button is pressed.
  await page.evaluate(() => window.vellDesktop.models.read())
  writeFileSync(file, 'providers: {}\n')
  const section = page.getByRole('region', { name: 'Custom Models' })
  await section.getByRole('button', { name: 'Retry' }).click()
  await section.getByRole('button', { name: 'Save models.yml' }).waitFor()

  await page.getByRole('button', { name: 'Diagnostics' }).first().click()
  await page.getByText('Configured path ignored').waitFor()
})
