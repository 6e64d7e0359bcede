/*
 * Checks that the teams package is put into a fresh home without a request for it, comes back
 * after being deleted, and takes settings from its panel. The practice site records what is
 * requested, and the scripted agent logs the environment it starts with. Settings reach an agent
 * at its start, so saving is followed by a restart and the two starts are compared.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import { startPracticeSite } from '../../dev/practice-site/site'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'

test('the teams package is there from the start, and agents learn what was set', async () => {
  const { home, folder } = createProject()
  const site = await startPracticeSite()
  onTestFinished(site.close)
  // The catalogue of packages is read at the start by others.
  const requests = () => site.requests.filter((url) => !url.includes('/packages?page='))
  const log = join(home, 'agent.log')
  const { page, dataDir } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: { ...site.env, ...scriptEnv({}, log) },
  })
  const installed = join(home, '.vell/agent/npm/node_modules/@lumbrack/vell-agent-teams')
  expect(existsSync(join(installed, 'extensions/teams/index.ts'))).toBe(true)
  // Installing the package mustn't leave a settings file for the agent behind.
  expect(existsSync(join(home, '.vell/agent/settings.json'))).toBe(false)
  expect(requests()).toEqual([])
  await page.getByText(/Vell running/).waitFor()

  // Whatever else installs packages there takes away what it doesn't know.
  rmSync(installed, { recursive: true })
  await page.getByRole('button', { name: 'Settings', exact: true }).first().click()
  const section = page.getByRole('region', { name: 'Team parameters' })
  const timeout = section.getByRole('textbox', { name: 'Hook timeout (ms)' })
  // One below the lowest value allowed, so the message appears and saving is blocked. The text is
  // expected to survive the installation that follows.
  await timeout.fill('999')
  await section.getByText('Enter a whole number from 1000 to 600000.').waitFor()
  const save = section.getByRole('button', { name: 'Save', exact: true })
  expect(await save.isDisabled()).toBe(true)
  // The application may bring it back by itself, and the button goes away.
  const isInstalled = section.getByText(/^vell-agent-teams .* is installed$/)
  const install = section.getByRole('button', { name: 'Install bundled package' })
  // The button may vanish before the click lands, so a failed click is swallowed. Whichever comes
  // first, the next line still waits for the installation itself.
  await Promise.race([install.click().catch(() => {}), isInstalled.waitFor()])
  await isInstalled.waitFor()
  expect(existsSync(installed)).toBe(true)
  expect(await timeout.inputValue()).toBe('999')

  await timeout.fill('5000')
  await section.getByRole('combobox', { name: 'Terminology style' }).selectOption('pirate')
  await save.click()
  await section.getByText('Saved. Restart the agent to apply.').waitFor()
  const rows = section.getByRole('region', { name: 'Effective environment' }).getByRole('listitem')
  expect(await rows.getByText('this panel').count()).toBe(7)
  expect(JSON.parse(readFileSync(join(dataDir, 'team-settings.json'), 'utf8'))).toMatchObject({
    style: 'pirate',
    hooksTimeoutMs: 5000,
  })

  await section.getByRole('button', { name: 'Restart agent' }).click()
  await eventually(() => {
    // One environment for each start: the first from opening the application, the second from the
    // restart. The style shows up in the second alone, and the root folder, which was never set,
    // isn't passed on at all.
    const starts = readLog(log).flatMap(({ event, env }) => (event === 'start' && env ? [env] : []))
    expect(starts).toHaveLength(2)
    expect(starts[0]).not.toHaveProperty('VELL_TEAMS_STYLE')
    expect(starts[1]).toMatchObject({ VELL_TEAMS_STYLE: 'pirate' })
    expect(starts[1]).not.toHaveProperty('VELL_TEAMS_ROOT_DIR')
  })
  expect(requests()).toEqual([])
})
