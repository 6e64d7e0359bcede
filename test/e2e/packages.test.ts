import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { catalogPage } from '../../dev/practice-site/catalog'
import { startPracticeSite } from '../../dev/practice-site/site'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { watchRequests } from './page-requests'

const OPEN_ENDS = '@vell-practice/open-ends'
const FIRST_LOOK = '@vell-practice/first-look'
const PAGES = 40
const PAGE_SIZE = 50

const openTool = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).first().click()

/** Forty full pages, the two sample packages among the others. */
async function startFullSite() {
  const site = await startPracticeSite()
  onTestFinished(site.close)
  const samples = catalogPage(1)
  const ownCards = samples.split('<article').length - 1
  for (let page = 1; page <= PAGES; page++) {
    const count = page === 1 ? PAGE_SIZE - ownCards : PAGE_SIZE
    const others = Array.from(
      { length: count },
      (_, index) =>
        `<article data-package-card="true" data-package-name="other-${page}-${index}"></article>`,
    )
    const html = (page === 1 ? samples : '') + others.join('')
    site.serve(`https://vell.example/packages?page=${page}`, html)
  }
  return site
}

test('packages are found, installed and updated, and the agent follows their skills', async () => {
  const site = await startFullSite()
  const { home, folder } = createProject({ 'a.ts': '// TODO tidy up\n' })
  const options = {
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: { ...site.env, npm_config_fetch_retries: '0' },
  }
  const first = await openApp({ ...options, keepHome: true })
  const { page } = first
  const agentFile = (path: string) =>
    JSON.parse(readFileSync(join(home, '.vell/agent', path), 'utf8'))
  const versionOf = (name: string) => agentFile(`npm/node_modules/${name}/package.json`).version

  await openTool(page, 'Packages')
  await page.getByText('No packages installed').waitFor()
  await page.getByRole('tab', { name: 'Catalog' }).click()
  await page.getByText('Showing 100 of 2000').waitFor()
  const rows = page.getByRole('tabpanel').getByRole('listitem')
  expect(await rows.count()).toBe(100)
  const requests = await watchRequests(page)
  await page.evaluate(() => window.vellDesktop.system.getVersion())
  await eventually(() => expect(requests.join()).toContain('system:get-version'))
  await page.getByRole('searchbox').pressSequentially('practice SITE')
  await eventually(async () => expect(await rows.count()).toBe(2))
  expect(requests.join()).not.toContain('package:')

  // Both at once.
  const installButtons = rows.getByRole('button', { name: 'Install' })
  await installButtons.last().click()
  await installButtons.first().click()
  await eventually(async () => expect(await rows.getByText('Installed').count()).toBe(2))
  expect([versionOf(OPEN_ENDS), versionOf(FIRST_LOOK)]).toEqual(['1.0.0', '1.0.0'])
  expect(agentFile('settings.json').packages.toSorted()).toEqual([
    `npm:${FIRST_LOOK}`,
    `npm:${OPEN_ENDS}`,
  ])
  // npm takes away what it doesn't know.
  const teams = join(home, '.vell/agent/npm/node_modules/@lumbrack/vell-agent-teams/package.json')
  await eventually(() => expect(existsSync(teams)).toBe(true))

  site.registry.releaseUpdates()
  await page.getByRole('tab', { name: 'Installed' }).click()
  await page.getByRole('button', { name: 'Check for updates' }).click()
  await page.getByText('2 updates available').waitFor()
  const installed = rows.filter({ hasText: OPEN_ENDS })
  await installed.getByText('v1.0.0 → v1.1.0').waitFor()
  await installed.getByRole('button', { name: `Update ${OPEN_ENDS}` }).click()
  await page.getByText('1 update available').waitFor()
  expect(await installed.getByText('→').count()).toBe(0)
  expect([versionOf(OPEN_ENDS), versionOf(FIRST_LOOK)]).toEqual(['1.1.0', '1.0.0'])

  await site.registry.close()
  const source = page.getByPlaceholder(/^npm:package-name/)
  await source.fill('  npm:left-out ')
  await source.press('Enter')
  await page.getByRole('alert').getByText('ECONNREFUSED').first().waitFor()
  await eventually(async () => expect(await rows.count()).toBe(2))
  expect(await source.inputValue()).toBe('')

  await openTool(page, 'Skills')
  await page.getByText('Sort your skills into groups.').waitFor()
  await page.getByRole('button', { name: /^open-ends/ }).click()
  await page.getByRole('article').getByText('search FIXME').waitFor()
  const usual = page.viewportSize()
  await page.setViewportSize({ width: 800, height: 700 })
  const { width = 0 } = (await page.getByRole('article').boundingBox()) ?? {}
  expect(width).toBeGreaterThan(200)
  if (usual) await page.setViewportSize(usual)
  await page.getByLabel('Group', { exact: true }).selectOption('New group…')
  await page.keyboard.type('Later')
  await page.keyboard.press('Enter')
  const groups = page.locator('.skill-group-header')
  await groups.getByText('Later').waitFor()
  await page.getByRole('button', { name: 'New group' }).click()
  await page.keyboard.type('Sooner')
  await page.keyboard.press('Enter')
  await groups.last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move up' }).click()
  await eventually(async () =>
    expect(await groups.allInnerTexts()).toEqual(['Sooner\n0', 'Later\n1']),
  )
  await groups.getByText('Later').click()
  await page.getByRole('button', { name: /^open-ends/ }).waitFor({ state: 'detached' })
  await first.close()

  const { page: later } = await openApp(options)
  await later.getByText(/Vell running/).waitFor()
  const composer = later.getByPlaceholder(/Ask Vell anything/)
  await composer.fill('half a thought')
  await openTool(later, 'Skills')
  const laterGroups = later.locator('.skill-group-header')
  await laterGroups.first().waitFor()
  expect(await laterGroups.allInnerTexts()).toEqual(['Sooner\n0', 'Later\n1'])
  expect(await later.getByRole('button', { name: /^open-ends/ }).count()).toBe(0)
  await laterGroups.getByText('Later').click()
  await later.getByRole('button', { name: /^open-ends/ }).click()
  const refused = later.evaluate(
    (path) => window.vellDesktop.skills.read(path),
    join(home, '.vell/agent/settings.json'),
  )
  await expect(refused).rejects.toThrow('Not a listed skill file')

  await later.getByRole('button', { name: 'Run', exact: true }).click()
  await eventually(async () => expect(await composer.inputValue()).toBe('/skill:open-ends '))
  await later.keyboard.press('ControlOrMeta+z')
  expect(await composer.inputValue()).toBe('half a thought')
  await later.keyboard.press('ControlOrMeta+Shift+z')
  expect(await composer.inputValue()).toBe('/skill:open-ends ')
  await later.keyboard.press('Enter')
  await later.getByText('I follow the skill').waitFor()
  await later.getByText('TODO tidy up').first().waitFor()
}, 180_000)
