import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import { SITE_VARIABLE } from '../../dev/practice-site/internet.js'
import { startPracticeSite } from '../../dev/practice-site/site'
import { eventually } from '../eventually'
import { environmentOf } from '../processes'
import { createProject, openApp } from './app'
import { inSight } from './sight'

const PRACTICE_INDEX = 'dev/practice-site/files/themes.vell-corvane.example/index.json'

const openSettings = (page: Page) =>
  page.getByRole('button', { name: 'Settings', exact: true }).first().click()
const color = (page: Page, name: string) =>
  page.evaluate(
    (variable) => getComputedStyle(document.documentElement).getPropertyValue(variable).trim(),
    `--color-${name}`,
  )
const save = async (page: Page) => {
  await page.getByRole('button', { name: 'Save Settings' }).click()
  await page.getByRole('button', { name: 'Saved!' }).waitFor()
}

test('a theme is made in the live window, renamed, fetched from the gallery and deleted', async () => {
  const site = await startPracticeSite()
  onTestFinished(site.close)
  const { home, folder } = createProject()
  const options = { home, folder, env: site.env }
  const first = await openApp({ ...options, keepHome: true, settings: { theme: 'nord' } })
  const { page, dataDir } = first
  const themes = () => readdirSync(join(dataDir, 'themes')).sort()
  await openSettings(page)
  const before = await color(page, 'app')

  await page.getByRole('button', { name: 'Create theme' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('App background').first().fill('#123')
  await eventually(async () => expect(await color(page, 'app')).toBe('#123'))
  await dialog.locator('summary').first().click()
  await dialog.getByLabel('Muted', { exact: true }).fill('#445566')
  await dialog.getByLabel('Inverse', { exact: true }).fill('#ffff00')
  const textColor = (selector: string) =>
    dialog
      .locator(selector)
      .first()
      .evaluate((text) => getComputedStyle(text).color)
  await eventually(async () => expect(await textColor('.muted')).toBe('rgb(68, 85, 102)'))
  await eventually(async () => expect(await textColor('.primary')).toBe('rgb(255, 255, 0)'))
  await dialog.getByLabel('App background').first().fill('#12')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await inSight(dialog.getByRole('alert'))
  await dialog.getByRole('button', { name: 'Cancel' }).last().click()
  await eventually(async () => expect(await color(page, 'app')).toBe(before))

  await page.getByRole('button', { name: 'Create theme' }).click()
  await dialog.getByLabel('Name', { exact: true }).fill('Ocean')
  await dialog.getByLabel('App background').first().fill('#123')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  await save(page)
  await page.getByRole('button', { name: 'Edit theme' }).click()
  await dialog.getByLabel('Name', { exact: true }).fill('Sea')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  expect(themes()).toEqual(['sea.json'])
  await first.close()

  // The saved setting went along with the name.
  const second = await openApp(options)
  expect(await color(second.page, 'app')).toBe('#123')
  const paint = await second.page.evaluate(() => localStorage.getItem('vell-desktop.boot-theme'))
  expect(paint).toContain('#123')
  await openSettings(second.page)
  const gallery = second.page.getByRole('dialog')
  const index = 'https://themes.vell-corvane.example/index.json'
  const [harbour] = JSON.parse(readFileSync(PRACTICE_INDEX, 'utf8'))
  const screenshot = 'themes/harbour/screenshot.png'
  site.serve(index, JSON.stringify(Array(1000).fill({ ...harbour, screenshot })))
  await second.page.getByRole('button', { name: 'Browse gallery' }).click()
  await gallery.getByRole('button', { name: 'Show more (988)' }).waitFor()
  expect(await gallery.locator('.theme-preview').count()).toBe(12)
  expect(site.requests.filter((url) => url.includes('screenshot'))).toEqual([])
  const address = `https://themes.vell-corvane.example/${harbour.file}`
  site.serve(address, '{}')
  await gallery.getByRole('button', { name: 'Install' }).first().click()
  await inSight(gallery.getByRole('alert'))
  site.serve(address, JSON.stringify(harbour.theme))
  await gallery.getByRole('button', { name: 'View Harbour details' }).last().click()
  await gallery.getByRole('button', { name: 'Back to all themes' }).click()
  const seen = gallery.getByRole('button', { name: 'View Harbour details' }).last()
  await eventually(() =>
    expect(seen.evaluate((card) => card === document.activeElement)).resolves.toBe(true),
  )
  await seen.click()
  await gallery.getByRole('button', { name: 'Install' }).click()
  await gallery.getByRole('button', { name: 'Installed' }).waitFor()
  expect(await color(second.page, 'app')).toBe('#0f1c24')
  await second.page.keyboard.press('Escape')
  await second.page.keyboard.press('Escape')
  await gallery.waitFor({ state: 'detached' })
  expect(themes()).toEqual(['harbour.json', 'sea.json'])
  await second.page.getByRole('button', { name: 'Delete', exact: true }).click()
  await second.page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await eventually(async () => expect(await color(second.page, 'app')).toBe('#0a0a0a'))
  expect(themes()).toEqual(['sea.json'])
}, 120_000)

test('new agents get the Verdane key, which nobody else sees, and find its skill', async () => {
  const site = await startPracticeSite()
  onTestFinished(site.close)
  const { home, folder } = createProject()
  const log = join(home, 'agent.log')
  const { page, dataDir } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: { ...site.env, ...scriptEnv({}, log) },
  })
  await page.getByText(/Vell running/).waitFor()
  await openSettings(page)
  await page.getByLabel('API key').fill('vk-secret-7')
  await page.getByLabel('API key').press('Enter')
  await page.getByText('Only your user account can read it').waitFor()
  const skillLine = page.locator('.settings-line', { hasText: 'Osk skill' })
  await skillLine.getByRole('button', { name: 'Install' }).click()
  await page.getByText('Installed (v0.5.7)').waitFor()

  const skill = join(home, '.agents/skills/verdane-ai')
  const marker = { installedBy: 'vell-desktop', version: 'v0.5.0' }
  writeFileSync(join(skill, '.vell-desktop-install.json'), JSON.stringify(marker))
  const known = readFileSync(join(skill, 'SKILL.md'), 'utf8')
  site.serve(site.requests.find((url) => url.endsWith('/LICENSE'))!, 'changed')
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await openSettings(page)
  await page.getByRole('button', { name: 'Update to v0.5.7' }).click()
  await page.getByText('LICENSE did not match').waitFor()
  expect(readFileSync(join(skill, 'SKILL.md'), 'utf8')).toBe(known)

  await page
    .getByRole('button', { name: /New session/ })
    .first()
    .click()
  const composer = page.getByRole('main').getByRole('textbox')
  await composer.fill('skills')
  // The prompt comes back while the old session still makes way.
  await eventually(async () => {
    await composer.press('Enter')
    await page.getByText('verdane-ai', { exact: true }).waitFor({ timeout: 2000 })
  })

  const keyOf = (pid: number) => environmentOf(pid).VERDANE_API_KEY
  const agents = readLog(log).flatMap(({ event, pid }) => (event === 'start' ? [pid] : []))
  expect(agents.map(keyOf)).toEqual([undefined, 'vk-secret-7'])
  // The site's address is for the application alone.
  expect(agents.filter((pid) => SITE_VARIABLE in environmentOf(pid))).toEqual([])
  const appLog = join(dataDir, 'app-log.jsonl')
  if (existsSync(appLog)) expect(readFileSync(appLog, 'utf8')).not.toContain('vk-secret-7')
})
