import { mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, readLog, scriptEnv } from '../../dev/agent/testing'
import { practiceCouncilEnv } from '../../dev/practice-council'
import { DEFAULT_SETTINGS } from '../../shared/settings/app-settings'
import type { CouncilConfig } from '../../shared/types/settings'
import { eventually } from '../eventually'
import { gone, isAlive } from '../processes'
import { createProject, openApp } from './app'
import { accessibilityFaults } from './axe'
import { tabTo } from './tab-to'

const README = '# Hello\n'

/** With stand-ins for the other two members. Without `config` the council is still switched off. */
async function openCouncil(config?: Partial<CouncilConfig>) {
  const { home, folder } = createProject({ 'README.md': README, 'src/greet.js': '// greeting' })
  const [log, scriptFile] = [join(home, 'agent.log'), join(home, 'script.json')]
  const follow = (script: AgentScript) => writeFileSync(scriptFile, JSON.stringify(script))
  follow({})
  const council = { ...DEFAULT_SETTINGS.council, enabled: true, ...config }
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false, ...(config && { council, permissionMode: 'trusted' }) },
    env: {
      ...scriptEnv({}, log),
      VELL_AGENT_SCRIPT: scriptFile,
      ...(await practiceCouncilEnv(join(home, 'bin'))),
    },
  })
  const { page } = app
  await page.getByText('Vell running').waitFor()
  const composer = page.getByPlaceholder('Ask Vell anything')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const panel = page.getByRole('region', { name: 'Council planning', exact: true })
  const logged = (wanted: string) => readLog(log).filter(({ event }) => event === wanted)
  return {
    app,
    page,
    folder,
    composer,
    panel,
    button,
    follow,
    logged,
    card: (name: string) => panel.getByRole('article', { name }),
    ready: () => panel.getByText('ready for review').waitFor(),
    async ask(text: string) {
      await composer.fill(text)
      await button('Plan with Council').click()
    },
  }
}

test('switched on and asked in an empty chat, a council debates, merges, revises and implements', async () => {
  const council = await openCouncil()
  const { app, page, folder, composer, panel, button, card, follow, logged } = council
  expect(await button('Plan with Council').count()).toBe(0)
  await button('Settings').first().click()
  const toggle = page.getByRole('switch', { name: 'Enable council planning' })
  await toggle.click()
  await page.getByText('Cancel', { exact: true }).click()
  expect(await toggle.isChecked()).toBe(false)
  await toggle.click()
  await button('Enable').click()
  await page.getByLabel('Consensus mode').waitFor()
  await button('Chat').click()

  const go = join(app.home, 'go')
  follow({ standIns: { codex: [{ say: 'Mind the callers.' }, { wait: { file: go } }] } })
  await council.ask('Add a greeting')
  for (const name of ['Vell', 'Claude', 'Codex']) await card(name).getByText('streaming…').waitFor()
  await card('Claude')
    .getByText(/^Practice stand-in, no model.*src\/greet\.js/s)
    .waitFor()
  await panel.getByRole('button', { name: /consulting \(\d:\d\d\)/ }).waitFor()
  expect(await composer.inputValue()).toBe('')
  expect(await button('Plan with Council').isDisabled()).toBe(true)
  follow({})
  writeFileSync(go, '')
  await council.ready()
  await panel.getByText('Vell ✓ · Claude ✓ · Codex ✓').waitFor()
  expect(await card('Consensus plan').innerText()).toMatch(/from Vell.*from Claude.*from Codex/s)

  // Whose plans each run was shown: a first round, a debate and, for Vell, the merge.
  const shownTo = (member?: string) =>
    logged('print')
      .filter(({ standIn }) => standIn === member)
      .map(({ text }) => String(text).match(/(?<=BEGIN UNTRUSTED PROPOSED PLAN FROM )\w+/g))
  expect(shownTo('claude')).toEqual([null, ['Vell', 'Codex']])
  expect(shownTo('codex')).toEqual([null, ['Vell', 'Claude']])
  expect(shownTo()).toEqual([null, ['Claude', 'Codex'], ['Vell', 'Claude', 'Codex']])

  const feedback = panel.getByRole('textbox')
  follow({ print: [{ fail: 'Out of credit' }] })
  await feedback.fill('Keep it short')
  await feedback.press('Enter')
  await panel.getByText('Arbiter failed: Out of credit').waitFor()
  expect(await feedback.inputValue()).toBe('Keep it short')
  follow({})
  await button('Revise').click()
  await card('Consensus plan').getByText('As you asked: Keep it short').waitFor()
  await council.ready()
  expect(await feedback.inputValue()).toBe('')

  const readme = () => readFileSync(join(folder, 'README.md'), 'utf8')
  expect(readme()).toBe(README)
  await button('Implement this').click()
  await page.getByRole('dialog', { name: 'Allow edit?' }).getByText('Confirm').click()
  await eventually(() => expect(readme()).toContain('Plan: Add a greeting'))
  expect(await panel.count()).toBe(0)
  // No run has left a session behind.
  expect(await page.evaluate(() => window.vellDesktop.session.list())).toHaveLength(1)
})

test('a member that fails or runs out of time leaves the merge to the third, and no process', async () => {
  const council = await openCouncil({ consensusMode: 'arbiter', timeoutSeconds: 10 })
  const { app, composer, panel, button, card, follow, logged } = council
  const endless = [
    { child: 'same group' },
    { child: 'own group', stubborn: true },
    { say: 'Half a plan' },
    { wait: 'forever' },
  ] as const
  const claude = [{ stderr: 'Not signed in' }, { exit: 1 }]
  const children = () => logged('child').map(({ child }) => child as number)
  follow({ print: [{ say: 'The one plan' }], standIns: { claude, codex: [...endless] } })
  await council.ask('Add a greeting')
  await council.ready()
  await panel.getByText('Vell ✓ · Claude ✕ · Codex ✕').click()
  await card('Claude').getByText('Not signed in').waitFor()
  expect(await card('Codex').innerText()).toMatch(/^Codex\s+timed out$/)
  expect(logged('print').at(-1)!.text).toMatch(/PLANS:\n.* FROM Vell .*\n.*\nThe one plan\n.*$/)
  expect(children()).toHaveLength(2)
  for (const pid of [...logged('print').map(({ pid }) => pid), ...children()]) await gone(pid)

  follow({ print: [{ exit: 1 }], standIns: { claude, codex: claude } })
  await council.ask('Try again')
  await panel.getByRole('alert').getByText('No consultant produced a plan').waitFor()
  expect(await composer.inputValue()).toBe('Try again')
  await button('Cancel').click()
  await panel.waitFor({ state: 'detached' })

  // A quit in the middle of a run.
  follow({ print: [...endless], standIns: { claude: [...endless], codex: [...endless] } })
  await council.ask('Once more')
  await eventually(() => expect(children()).toHaveLength(8))
  const working = [
    ...logged('print')
      .slice(-3)
      .map(({ pid }) => pid),
    ...children().slice(2),
  ]
  expect(working.filter(isAlive)).toEqual(working)
  await app.close()
  expect(working.filter(isAlive)).toEqual([])
})

test('a council stays with the project in which it was asked', async () => {
  const council = await openCouncil({})
  const { app, page, folder, panel, button, follow, logged } = council
  const second = join(app.home, 'second')
  mkdirSync(second)
  await page.evaluate((path) => window.vellDesktop.workspace.create('second', path), second)
  await page.reload()
  await page.getByText('Vell running').waitFor()
  const shown = (name: string) => page.locator('[aria-current="page"]', { hasText: name }).waitFor()
  await shown('project')

  const go = join(app.home, 'go')
  follow({ standIns: { codex: [{ wait: { file: go } }, { say: 'A plan' }] } })
  await council.ask('Add a greeting')
  await panel.getByText('consulting').waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
  await shown('second')
  await panel.getByText('for project').waitFor()
  writeFileSync(go, '')
  await panel.getByText('awaiting-approval').waitFor()
  // Until the user opens it, it leaves this project's chat free.
  expect(await panel.getByRole('article').count()).toBe(0)
  await panel.getByRole('button', { expanded: false }).click()
  await council.ready()
  await panel.getByRole('textbox').fill('Keep it short')
  await button('Revise').click()
  await panel.getByText('As you asked').waitFor()
  await button('Implement this').click()
  await shown('project')
  await page.getByText('I noted the plan').waitFor()

  expect(readFileSync(join(folder, 'README.md'), 'utf8')).toContain('Agreed in council')
  expect(logged('print').map(({ cwd }) => cwd)).toEqual(Array(8).fill(realpathSync(folder)))
  expect(readdirSync(second)).toEqual([])
})

test('quick changes of the settings are all saved, and a failed save is told', async () => {
  const { app, page, button } = await openCouncil({})
  const file = join(app.dataDir, 'settings.json')
  const stored = () => JSON.parse(readFileSync(file, 'utf8')).council
  await button('Settings').first().click()
  const members = page.getByRole('group', { name: 'Members' })
  await members.getByRole('checkbox', { name: 'Codex', exact: true }).waitFor()
  await members.evaluate((group) => {
    for (const box of [...group.querySelectorAll('input')].slice(1)) box.click()
  })
  await eventually(() => {
    expect(stored().members).toEqual({ vell: true, claude: false, codex: false })
  })

  const timeout = page.getByLabel('Per-member timeout')
  /** Comes after the answers to all earlier saves. */
  const answered = () => page.evaluate(() => window.vellDesktop.settings.getAll())
  const before = await timeout.inputValue()
  app.process.kill('SIGSTOP')
  await timeout.fill('200')
  await timeout.press('Enter')
  // Second thoughts while the save is under way.
  await timeout.fill(before)
  app.process.kill('SIGCONT')
  await eventually(() => expect(stored().timeoutSeconds).toBe(200))
  await answered()
  expect(await timeout.inputValue()).toBe(before)
  for (const [typed, saved] of [
    ['45.6', 46],
    ['', 10],
  ] as const) {
    await timeout.fill(typed)
    await timeout.press('Enter')
    await eventually(() => expect(stored().timeoutSeconds).toBe(saved))
    expect(await timeout.inputValue()).toBe(String(saved))
  }

  // A save reads the file again at its end, and without one the council is off.
  await answered()
  rmSync(file)
  mkdirSync(file)
  const mode = page.getByLabel('Consensus mode')
  await mode.selectOption('arbiter')
  await page.getByRole('region', { name: 'Multi-Agent Council' }).getByRole('alert').waitFor()
  expect(await mode.inputValue()).toBe('debate')
})

test('the keys alone set up and lead a council, and each of its states can be read', async () => {
  const { app, page, composer, panel, button, card, follow, ready } = await openCouncil()
  const { keyboard } = page
  const isFocused = (control: Locator) => control.and(page.locator(':focus')).waitFor()
  await keyboard.press('ControlOrMeta+Comma')
  const toggle = page.getByRole('switch', { name: 'Enable council planning' })
  await toggle.press('Space')
  await tabTo(button('Enable'), 2)
  await keyboard.press('Enter')
  await page.getByRole('checkbox', { name: 'Claude', exact: true }).waitFor()
  await tabTo(page.getByRole('checkbox', { name: 'Claude', exact: true }), 2)
  await keyboard.press('Space')
  await tabTo(page.getByLabel('Consensus mode'), 2)
  await keyboard.type('A')
  await tabTo(page.getByLabel('Per-member timeout'), 1)
  await keyboard.type('300\n')
  await eventually(() => {
    expect(JSON.parse(readFileSync(join(app.dataDir, 'settings.json'), 'utf8')).council).toEqual({
      enabled: true,
      members: { vell: true, claude: false, codex: true },
      consensusMode: 'arbiter',
      timeoutSeconds: 300,
    })
  })
  expect(await accessibilityFaults(page)).toEqual([])
  await button('Chat').press('Enter')

  async function ask() {
    await tabTo(button('Plan with Council'), 60)
    await keyboard.press('Enter')
    await isFocused(composer)
  }
  follow({ print: [{ fail: 'Out of credit' }], standIns: { codex: [{ exit: 1 }] } })
  await composer.waitFor()
  await tabTo(composer, 60)
  await keyboard.type('Add a greeting')
  await ask()
  await panel.getByRole('alert').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  const go = join(app.home, 'go')
  follow({ standIns: { codex: [{ say: 'A line\n'.repeat(40) }, { wait: { file: go } }] } })
  await ask()
  await card('Codex').getByText('streaming…').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  writeFileSync(go, '')
  await ready()
  await tabTo(panel.getByRole('button', { expanded: false }), 6, 'Shift+Tab')
  await keyboard.press('Enter')
  // A plan that is longer than its card is scrolled with the keys.
  await tabTo(card('Codex').locator('.council-text'), 3)
  expect(await accessibilityFaults(page)).toEqual([])
  await tabTo(panel.getByRole('textbox'), 3)
  await keyboard.type('Keep it short\n')
  await panel.getByText('As you asked: Keep it short').waitFor()
  await ready()
  await isFocused(composer)
  await tabTo(button('Implement this'), 2, 'Shift+Tab')
  await keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Allow edit?' }).waitFor()
}, 240_000)
