import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startPracticeSite } from '../../dev/practice-site/site'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { saveTeam } from './live-team'
import { watchRequests } from './page-requests'

/** How a person gets about in the Team view. */
function teamView(page: Page) {
  const view = page.getByRole('region', { name: 'Team settings' })
  const button = (name: string) => view.getByRole('button', { name, exact: true })
  const answer = (name: string) =>
    page.getByRole('dialog').getByRole('button', { name, exact: true }).last().click()
  return {
    view,
    button,
    answer,
    field: (name: string) => view.getByRole('textbox', { name, exact: true }),
    open: () => page.getByRole('button', { name: 'Team', exact: true }).click(),
    show: (tab: string) => view.getByRole('tab', { name: tab }).click(),
    press: (name: string) => button(name).click(),
    /** Neither at work nor changed. */
    saved: () =>
      eventually(async () => {
        expect(await view.getByRole('button', { name: /^Delete/ }).isEnabled()).toBe(true)
        expect(await button('Revert').isDisabled()).toBe(true)
      }),
  }
}

test('roles and the teams made of them are kept, and no edit is lost', async () => {
  const { home, folder } = createProject()
  const options = { home, folder, settings: { openToHomeOnLaunch: false } }
  const first = await openApp({ ...options, keepHome: true })
  const made = teamView(first.page)
  await made.open()
  await made.show('Roles')
  for (const name of ['Reader', 'Scout']) {
    await made.press('New role')
    await made.field('Name').fill(name)
    await made.field('Role prompt (prompt.md)').fill(`You are the ${name}.`)
    await made.press('Save role')
    await made.saved()
  }
  await made.show('Team configuration')
  await made.press('New team')
  await made.press('Save team')
  await made.view.getByText('A team needs a name.').waitFor()
  await made.view.getByText('A team needs at least one role.').waitFor()
  await made.field('Name').fill('Pair ')
  for (const _ of ['scout', 'scout-2']) {
    await made.view.getByRole('combobox', { name: 'Pick a role…' }).selectOption('Scout')
    await made.press('Add')
  }
  await made.press('Save team')
  await made.saved()
  expect(await made.field('Name').inputValue()).toBe('Pair')
  await first.close()

  const { page, choosePath } = await openApp(options)
  const { view, button, field, answer, open: openView, show, press, saved } = teamView(page)
  await openView()
  await show('Team configuration')
  const members = view.getByRole('list').getByText(/^scout(-2)?$/)
  await eventually(async () =>
    expect(await members.allTextContents()).toEqual(['scout', 'scout-2']),
  )
  const size = page.viewportSize() ?? { width: 1280, height: 800 }
  await page.setViewportSize({ ...size, width: 800 })
  const form = view.locator('.team-editor-form')
  await eventually(async () =>
    expect(await form.evaluate((box) => box.scrollWidth - box.clientWidth)).toBe(0),
  )
  await page.setViewportSize(size)

  await show('Roles')
  const scout = view.getByRole('button', { name: /^Scout/ })
  await scout.click()
  const requests = await watchRequests(page)
  await page.evaluate(() => window.vellDesktop.system.getVersion())
  await eventually(() => expect(requests.join()).toContain('system:get-version'))
  requests.length = 0
  const text = 'Looks at everything before anybody else does. '.repeat(3).slice(0, 100)
  await field('Description').pressSequentially(text)
  expect(requests.filter((request) => /team|skill|model|dialog/.test(request))).toEqual([])

  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  await openView()
  expect(await field('Description').inputValue()).toBe(text)
  expect(await button('Save role').isEnabled()).toBe(true)
  await view.getByRole('button', { name: /^Reader/ }).click()
  await answer('Cancel')
  expect(await field('Description').inputValue()).toBe(text)

  // The save waits until somebody writes into the pipe, which stands where another role would.
  const rolesDir = join(home, '.vell/agent/teams/_roles')
  const slow = join(rolesDir, '0b0f6c1e-0000-4000-8000-000000000001')
  mkdirSync(slow)
  execFileSync('mkfifo', [join(slow, 'role.json')])
  await press('Save role')
  const pipe = await open(join(slow, 'role.json'), 'w')
  await field('Description').fill('Typed meanwhile')
  rmSync(slow, { recursive: true })
  await pipe.close()
  const stored = () =>
    readdirSync(rolesDir).map((id) => readFileSync(join(rolesDir, id, 'role.json'), 'utf8'))
  await eventually(async () => {
    expect(stored().join()).toContain(text)
    expect(await button('Save role').isEnabled()).toBe(true)
  })
  expect(await field('Description').inputValue()).toBe('Typed meanwhile')
  await press('Save role')
  await saved()

  const file = join(home, 'scout.json')
  await press('Export')
  await choosePath(file)
  await view.getByText(`Exported to ${file}`).waitFor()
  await press('Delete role')
  await answer('Delete')
  await eventually(async () => expect(await scout.count()).toBe(0))

  await show('Team configuration')
  await eventually(async () =>
    expect(await view.getByText(/This role no longer exists/).count()).toBe(2),
  )
  await field('Description').fill('Two of a kind')
  await press('Save team')
  await view.getByText('That role no longer exists.', { exact: true }).first().waitFor()

  await show('Roles')
  await press('Import')
  await choosePath(file)
  await view.getByText('Role imported. Review it, then save to store it.').waitFor()
  expect(await field('Role prompt (prompt.md)').inputValue()).toBe('You are the Scout.')
  expect(await field('Description').inputValue()).toBe('Typed meanwhile')
  await press('Save role')
  await saved()
  // The bare file of a stored role has no prompt of its own.
  await view.getByRole('button', { name: /^Reader/ }).click()
  await press('Import')
  await choosePath(join(rolesDir, JSON.parse(readFileSync(file, 'utf8')).role.id, 'role.json'))
  await eventually(async () => expect(await field('Name').inputValue()).toBe('Scout'))
  expect(await field('Role prompt (prompt.md)').inputValue()).toBe('You are the Scout.')
  await show('Team configuration')
  await eventually(async () => expect(await members.count()).toBe(2))
  await press('Save team')
  await saved()
}, 180_000)

test('what was changed outside the window is not replaced or brought back unasked', async () => {
  const { home, folder } = createProject()
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  const squadId = await saveTeam(page, 'Pair', ['Reader', 'Scout'])
  const { button, field, answer, open: openView, show, press, saved } = teamView(page)
  const teams = join(home, '.vell/agent/teams')
  const reader = join(teams, '_roles/0b0f6c1e-0000-4000-8000-000000000001')
  const scout = join(teams, '_roles/0b0f6c1e-0000-4000-8000-000000000002')
  const prompt = join(reader, 'prompt.md')
  const description = (file: string) => JSON.parse(readFileSync(file, 'utf8')).description
  const comeBack = () => page.evaluate(() => void window.dispatchEvent(new Event('focus')))

  await openView()
  await show('Roles')
  await field('Description').fill('One')
  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  writeFileSync(prompt, 'Outside, while the draft waits.')
  await openView()
  const shownPrompt = field('Role prompt (prompt.md)')
  await eventually(async () => expect(await shownPrompt.inputValue()).toMatch(/^Outside/))
  await press('Save role')
  await saved()
  expect(readFileSync(prompt, 'utf8')).toBe('Outside, while the draft waits.')

  // The save waits until somebody writes into the pipe, which stands where another role would.
  const slow = join(teams, '_roles/0b0f6c1e-0000-4000-8000-000000000009')
  mkdirSync(slow)
  execFileSync('mkfifo', [join(slow, 'role.json')])
  await field('Description').fill('Two')
  await press('Save role')
  const pipe = await open(join(slow, 'role.json'), 'w')
  writeFileSync(prompt, 'Outside, during the save.')
  rmSync(slow, { recursive: true })
  await pipe.close()
  await saved()
  expect(readFileSync(prompt, 'utf8')).toBe('Outside, during the save.')
  expect(description(join(reader, 'role.json'))).toBe('Two')

  await shownPrompt.fill('Mine.')
  await field('Description').fill('Three')
  writeFileSync(prompt, 'Theirs.')
  await press('Save role')
  await page.getByText('with yours: Role prompt (prompt.md).').waitFor()
  await answer('Keep editing')
  expect(readFileSync(prompt, 'utf8')).toBe('Theirs.')
  expect(await shownPrompt.inputValue()).toBe('Mine.')
  await press('Save role')
  await answer('Save role')
  await saved()
  expect(readFileSync(prompt, 'utf8')).toBe('Mine.')

  rmSync(reader, { recursive: true })
  await comeBack()
  await eventually(async () => expect(await field('Name').inputValue()).toBe('Scout'))
  expect(await button('Save role').isDisabled()).toBe(true)
  await field('Description').fill('Gone')
  rmSync(scout, { recursive: true })
  await press('Save role')
  await page.getByText('“Scout” was deleted or damaged outside this window.').waitFor()
  await answer('Keep editing')
  expect(existsSync(scout)).toBe(false)
  await press('Save role')
  await answer('Save role')
  await saved()
  expect(description(join(scout, 'role.json'))).toBe('Gone')

  await show('Team configuration')
  const squad = join(teams, '_squads', squadId, 'squad.json')
  const stored = JSON.parse(readFileSync(squad, 'utf8'))
  const [, member] = stored.members
  await field('Name').fill('Solo')
  writeFileSync(squad, JSON.stringify({ ...stored, description: 'Outside', members: [member] }))
  await press('Save team')
  await saved()
  expect(JSON.parse(readFileSync(squad, 'utf8'))).toMatchObject({
    ...{ name: 'Solo', description: 'Outside', members: [member] },
  })
})

test('a prompt comes from the role library, unless it was cancelled', async () => {
  const { home, folder } = createProject()
  const site = await startPracticeSite()
  onTestFinished(site.close)
  let pending: ServerResponse | undefined
  const address = 'https://roles.vell-corvane.example/api/roles/engineering/test-writer.json'
  site.serve(address, (_, response) => {
    pending = response
  })
  const { page } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: site.env,
  })
  const { view, field, open: openView, show, press } = teamView(page)
  await openView()
  await show('Roles')
  await press('New role')
  const dialog = page.getByRole('dialog')
  const search = dialog.getByRole('searchbox')

  await press('Import prompt')
  await dialog.getByText('2 roles').waitFor()
  await search.fill('  TEST  engineering ')
  await dialog.getByText('1 role', { exact: true }).waitFor()
  await dialog.getByRole('button', { name: /Test writer/ }).click()
  await search.press('Enter')
  await eventually(() => expect(pending).toBeDefined())
  await dialog.getByRole('button', { name: 'Cancel' }).press('Enter')
  await dialog.waitFor({ state: 'detached' })
  pending!.end(JSON.stringify({ role: { content: { value: 'Too late' } } }))

  await press('Import prompt')
  expect(await search.inputValue()).toBe('')
  await dialog.getByRole('button', { name: /Careful reviewer/ }).dblclick()
  await view.getByText(/^Imported the prompt of “Careful reviewer”/).waitFor()
  expect(await field('Name').inputValue()).toBe('Careful reviewer')
  expect(await field('Role prompt (prompt.md)').inputValue()).toMatch(/^# Careful reviewer/)
  expect(site.requests.filter((url) => url.endsWith('/api/roles.json'))).toHaveLength(1)
})
