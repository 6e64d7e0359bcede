import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { qorAgent, readLog, scriptEnv } from '../../dev/agent/testing'
import { BINDING } from '../../shell/messages'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { inSight } from './sight'

const openSettings = (page: Page) =>
  page.getByRole('button', { name: 'Settings', exact: true }).first().click()
const save = async (page: Page) => {
  await page.getByRole('button', { name: 'Save Settings' }).click()
  await page.getByRole('button', { name: 'Saved!' }).waitFor()
}
const stored = (dataDir: string) => JSON.parse(readFileSync(join(dataDir, 'settings.json'), 'utf8'))

test('edits hold at once, last with Save alone, and stay when it fails', async () => {
  const { home, folder } = createProject()
  const settings = { openToHomeOnLaunch: false }
  const first = await openApp({ home, folder, keepHome: true, settings })
  const { page, dataDir } = first
  await openSettings(page)
  // The view scrolls at the window's edge, also when no other was open before it.
  const view = (await page.getByRole('region', { name: 'Settings' }).boundingBox())!
  expect(view.x + view.width).toBe(await page.evaluate(() => innerWidth))
  await page.getByLabel('Chat Width').selectOption('full')
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await openSettings(page)
  expect(await page.getByLabel('Chat Width').inputValue()).toBe('full')

  const requests: string[] = []
  const devtools = await page.context().newCDPSession(page)
  devtools.on('Runtime.bindingCalled', ({ payload }) => requests.push(payload))
  await devtools.send('Runtime.enable')
  await devtools.send('Runtime.addBinding', { name: BINDING })
  const size = page.getByLabel('UI Font Size')
  await size.focus()
  for (let step = 0; step < 4; step++) await page.keyboard.press('ArrowRight')
  expect(await size.inputValue()).toBe('20')
  expect(requests.filter((payload) => payload.includes('settings'))).toEqual([])

  const mode = page.getByRole('button', { name: /^Ask before edits/ })
  await mode.focus()
  await mode.evaluate((button) => button.scrollIntoView({ block: 'end' }))
  await page.keyboard.press('Enter')
  const bottomOf = async (name: RegExp | string) => {
    const box = await page.getByRole('button', { name }).boundingBox()
    return box!.y + box!.height
  }
  expect(await bottomOf(/^Trusted/)).toBeLessThan(await bottomOf('Save Settings'))
  await page.keyboard.press('Escape')

  const files = page.getByLabel('File tree', { exact: true })
  await files.focus()
  await page.keyboard.press('ControlOrMeta+B')
  await page.getByText('Ctrl+B is already used by Sidebar').waitFor()
  const palette = page.getByLabel('Command palette', { exact: true })
  await palette.focus()
  await page.keyboard.press('ControlOrMeta+J')
  expect(await palette.inputValue()).toBe('Ctrl+J')
  await page.keyboard.press('ControlOrMeta+J')
  await page.getByRole('dialog').getByRole('combobox').waitFor()
  await page.keyboard.press('Escape')

  // The data folder can't be written.
  const away = `${dataDir}-away`
  renameSync(dataDir, away)
  writeFileSync(dataDir, '')
  await page.getByRole('button', { name: 'Save Settings' }).click()
  await page.getByText('Not saved:').waitFor()
  rmSync(dataDir)
  renameSync(away, dataDir)
  expect(stored(dataDir).chatWidth).not.toBe('full')
  expect(await page.getByLabel('Chat Width').inputValue()).toBe('full')
  expect(await palette.inputValue()).toBe('Ctrl+J')
  await first.close()

  const second = await openApp({ home, folder, keepHome: true })
  await openSettings(second.page)
  expect(await second.page.getByLabel('Chat Width').inputValue()).toBe('normal')
  await second.page.getByLabel('Chat Width').selectOption('full')
  await second.page.getByLabel('Command palette', { exact: true }).focus()
  await second.page.keyboard.press('ControlOrMeta+J')
  await save(second.page)
  await second.close()

  const third = await openApp({ home, folder })
  await openSettings(third.page)
  expect(await third.page.getByLabel('Chat Width').inputValue()).toBe('full')
  await third.page.keyboard.press('ControlOrMeta+J')
  await third.page.getByRole('dialog').getByRole('combobox').waitFor()
}, 120_000)

test('rules and agent count from Save on', async () => {
  const { home, folder } = createProject({ x: 'kept' })
  const log = join(home, 'agent.log')
  const qor = await qorAgent(join(home, 'bin'))
  const imported = join(home, 'rules.json')
  const others = Array.from({ length: 999 }, (_, at) => ({ action: 'deny', tool: `tool-${at}` }))
  const rules = [...others, { action: 'deny', tool: 'bash', match: 'rm *' }]
  writeFileSync(imported, JSON.stringify({ version: 1, rules }))
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: { ...scriptEnv({}, log), PATH: `${join(home, 'bin')}:${process.env.PATH}` },
  })
  const { page, dataDir } = app
  const rulesFile = join(dataDir, 'permission-rules.json')
  await page.getByText(/Vell running/).waitFor()

  await openSettings(page)
  await page.getByTitle(/^Import rules/).click()
  await app.choosePath(imported)
  await page.getByLabel('Rule 1000 pattern').waitFor()
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await openSettings(page)
  expect(await page.getByLabel('Rule 1000 pattern').inputValue()).toBe('rm *')
  expect(await page.getByLabel(/^Rule \d+ pattern/).count()).toBeLessThanOrEqual(200)
  await page.getByRole('button', { name: '+ 800 more items' }).click()
  await page.getByLabel('Rule 601 pattern').waitFor()
  expect(existsSync(rulesFile)).toBe(false)
  // Somebody else's rules, which nobody edits here, stay as they are.
  const own = join(folder, '.vell-desktop')
  mkdirSync(own)
  writeFileSync(join(own, 'permission-rules.json'), '{"version":1,"rules":[]}')
  await save(page)
  expect(JSON.parse(readFileSync(rulesFile, 'utf8')).rules).toEqual(rules)
  expect(readFileSync(join(own, 'permission-rules.json'), 'utf8')).toBe('{"version":1,"rules":[]}')

  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  const composer = page.getByRole('main').getByRole('textbox')
  await composer.fill('run rm x')
  await composer.press('Enter')
  await eventually(() =>
    expect(page.getByRole('main').textContent()).resolves.toMatch(
      /permission rules .* forbid this/,
    ),
  )
  expect(existsSync(join(folder, 'x'))).toBe(true)

  await openSettings(page)
  const remove = page.getByRole('button', { name: 'Remove rule 999', exact: true })
  await remove.waitFor()
  const pulled = { action: 'deny', tool: '*', match: '.env' }
  writeFileSync(rulesFile, JSON.stringify({ version: 1, rules: [pulled, ...rules] }))
  await remove.dblclick()
  const agents = page.getByLabel('Agent Installation')
  await agents.selectOption(qor)
  await page.getByText('This change applies to new sessions.').waitFor()
  await save(page)
  expect(JSON.parse(readFileSync(rulesFile, 'utf8')).rules).toEqual([
    ...rules.toSpliced(998, 1),
    pulled,
  ])
  expect(stored(dataDir)).toMatchObject({ vellExecutablePath: qor, vellEngine: 'qor' })
  await page
    .getByRole('button', { name: /New session/ })
    .first()
    .click()
  await eventually(() => {
    const engines = readLog(log).flatMap(({ event, engine }) => (event === 'start' ? [engine] : []))
    expect(engines).toEqual(['vell', 'qor'])
  })
})

test('the footer tells what is not saved and leads there, and else leaves the page in its place', async () => {
  const { home, folder } = createProject()
  mkdirSync(join(home, '.vell/agent'), { recursive: true })
  const models = { providers: { mine: { apiKey: 'sk-1', models: [] } } }
  writeFileSync(join(home, '.vell/agent/models.json'), JSON.stringify(models))
  const { page, dataDir } = await openApp({ home, folder })
  await openSettings(page)
  const screen = page.getByRole('region', { name: 'Settings', exact: true })
  const button = (name: string) => screen.getByRole('button', { name, exact: true })
  const scrolled = () => screen.evaluate(({ scrollTop }) => scrollTop)
  const timeout = screen.getByRole('textbox', { name: 'Hook timeout (ms)' })
  const savedTimeout = await timeout.inputValue()

  await timeout.fill('5000')
  await button('Remove provider').click()
  await screen.getByRole('switch').first().click()
  const before = readFileSync(join(dataDir, 'settings.json'), 'utf8')
  await button('Save Settings').press('Enter')
  await eventually(() => expect(stored(dataDir)).not.toEqual(JSON.parse(before)))
  await screen.locator('footer > .primary:focus').waitFor()
  expect(await button('Saved!').count()).toBe(0)
  await button('Still to save: Team parameters').click()
  await inSight(button('Save').last())
  await timeout.fill(savedTimeout)
  await button('Still to save: Team parameters').waitFor({ state: 'detached' })
  await button('Still to save: Custom Models').click()
  await inSight(button('Save models.json'))
  await button('Discard my edits and read the file again').click()
  expect(await screen.getByLabel(/^apiKey/).inputValue()).toBe('sk-1')

  await screen.evaluate((view) => view.scrollTo({ top: 300 }))
  const { x, y } = (await screen.locator('footer > .primary').boundingBox())!
  await page.mouse.click(x + 5, y + 5)
  await button('Saved!').waitFor()
  await screen.locator('footer > .primary:focus').waitFor()
  expect(await scrolled()).toBe(300)

  await button('Add rule').click()
  // The same complaint is shown as often as it is earned.
  for (const top of [0, 100_000]) {
    await screen.evaluate((view, to) => view.scrollTo({ top: to }), top)
    await page.mouse.click(x + 5, y + 5)
    await inSight(screen.getByText('Rule 1: tool is required'))
  }
})

test('a key that was meant for a prompt trusts no project', async () => {
  const rules = { version: 1, rules: [{ action: 'allow', tool: '*' }] }
  const project = createProject({ '.vell-desktop/permission-rules.json': JSON.stringify(rules) })
  const { page } = await openApp({ ...project, settings: { openToHomeOnLaunch: false } })
  const dialog = page.getByRole('dialog', { name: 'Trust this workspace?' })
  await eventually(() =>
    expect(dialog.evaluate((box) => box.contains(document.activeElement))).resolves.toBe(true),
  )
  await page.keyboard.press('Enter')
  await page.keyboard.press('Space')
  await dialog.getByRole('button', { name: 'Keep untrusted' }).click()
  const status = await page.evaluate(() => window.vellDesktop.permissionRules.workspaceStatus())
  expect(status).toMatchObject({ hasAllowRules: true, trusted: false })
})
