import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import { eventually } from '../eventually'
import { gone } from '../processes'
import { createProject, openApp } from './app'

test('an ignored file in the way of a switch is named and stays, and a message is suggested once', async () => {
  const { home, folder } = createProject({ 'a.txt': 'a\n', '.gitignore': 'local.txt\n' })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.com', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim()
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
  git('init', '--quiet', '--initial-branch=main')
  git('add', '.')
  git('commit', '--quiet', '--message', 'Start')
  git('switch', '--quiet', '--create', 'other')
  write('local.txt', 'theirs')
  git('add', '--force', '.')
  git('commit', '--quiet', '--message', 'Other')
  git('switch', '--quiet', 'main')
  write('local.txt', 'mine')
  const second = join(home, 'second')
  mkdirSync(second)

  const log = join(home, 'agent.jsonl')
  const release = join(home, 'release')
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv({ print: [{ wait: { file: release } }, { say: 'Change a' }] }, log),
  })
  const { page } = app
  const branches = page.getByLabel('Project branch')
  await page.getByText('Vell running').waitFor()
  await branches.selectOption('other')
  await page.getByRole('alert').getByText('local.txt').waitFor()
  expect(readFileSync(join(folder, 'local.txt'), 'utf8')).toBe('mine')
  expect(git('branch', '--show-current')).toBe('main')
  await page.getByRole('alert').getByRole('button', { name: 'Dismiss' }).click()

  // A name that git refuses stays in the field.
  await branches.selectOption('New branch…')
  const name = page.getByRole('textbox', { name: 'New branch' })
  await name.fill('-x')
  await name.press('Enter')
  await page.getByRole('form').getByRole('alert').waitFor()
  expect(await name.inputValue()).toBe('-x')
  await name.fill('topic')
  await name.press('Enter')
  await name.waitFor({ state: 'detached' })
  expect(git('branch', '--show-current')).toBe('topic')

  // Whoever only looked at the list writes on to the agent, and checks out nothing.
  await branches.click()
  await page.keyboard.press('Escape')
  await page.keyboard.type('other')
  expect(await page.locator('.composer-text').inputValue()).toBe('other')
  expect(await branches.inputValue()).toBe('topic')

  await page.evaluate((path) => window.vellDesktop.workspace.create('second', path), second)
  await page.reload()
  await page.getByText('Vell running').waitFor()
  const runs = () => readLog(log).filter(({ event }) => event === 'print')
  const suggest = async () => {
    const button = page.getByRole('button', { name: 'Suggest message' })
    if (!(await button.isVisible())) {
      await page.getByRole('button', { name: 'Commit', exact: true }).click()
    }
    await button.click()
    await page.getByPlaceholder('Generating an English commit message…').waitFor()
  }
  const leaveAndReturn = async () => {
    for (const project of ['second', 'project']) {
      await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
      await page.locator('[aria-current="page"]', { hasText: project }).waitFor()
    }
  }
  write('a.txt', 'b\n')
  await page.keyboard.press('ControlOrMeta+g')
  await suggest()
  await eventually(() => expect(runs()).toHaveLength(1))
  await leaveAndReturn()
  await suggest()
  await leaveAndReturn()
  write('a.txt', 'c\n')
  await suggest()
  await eventually(() => expect(runs()).toHaveLength(2))
  await gone(runs()[0]!.pid)

  // Whoever writes on keeps their own words, until they ask again.
  const message = page.getByLabel('Commit message')
  await message.fill('Mine')
  writeFileSync(release, '')
  await page.getByRole('button', { name: 'Suggest message', disabled: false }).waitFor()
  expect(await message.inputValue()).toBe('Mine')
  await page.getByRole('button', { name: 'Suggest message' }).click()
  await eventually(async () => expect(await message.inputValue()).toBe('Change a'))
  expect(runs()).toHaveLength(3)
})
