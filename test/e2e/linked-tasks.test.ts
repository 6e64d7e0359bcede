import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createHome } from '../../dev/launch'
import type { LinkedTaskRepo, Workspace } from '../../shared/types/workspace'
import { eventually } from '../eventually'
import { practiceGh, publishOnGithub } from '../gh'
import { addHook, untilGo } from '../git'
import { openApp } from './app'

const START_TWICE_TIMEOUT_MS = 150_000
const SETTINGS =
  '[user]\n\tname = Test\n\temail = test@example.com\n[init]\n\tdefaultBranch = main\n'
const NAMES = ['app', 'api']

function createRepositories() {
  const home = createHome()
  writeFileSync(join(home, '.gitconfig'), SETTINGS)
  const env = { ...process.env, HOME: home }
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', args, { cwd, encoding: 'utf8', env }).trimEnd()
  const folders = NAMES.map((name) => {
    const folder = join(home, name)
    mkdirSync(folder)
    writeFileSync(join(folder, 'a.txt'), 'a\n')
    git(folder, 'init', '--quiet')
    git(folder, 'add', '.')
    git(folder, 'commit', '--quiet', '--message', 'Start')
    const remote = join(home, `${name}.git`)
    publishOnGithub((...args) => git(folder, ...args), { name: `acme/${name}`, remote })
    return folder
  })
  const remotes = NAMES.map((name) => [`acme/${name}`, join(home, `${name}.git`)])
  return { home, folders, git, gh: practiceGh(join(home, 'gh'), Object.fromEntries(remotes)) }
}

test(
  'a task across two repositories, from the set to its linked pull requests',
  async () => {
    const { home, folders, git, gh } = createRepositories()
    const options = {
      home,
      folder: folders[0],
      env: { PATH: gh.path },
      settings: { openToHomeOnLaunch: false },
    }
    const first = await openApp({ ...options, keepHome: true })
    const before = folders.map((folder) => git(folder, 'status', '--branch', '--porcelain=v2'))
    {
      const { page } = first
      const dialog = page.getByRole('dialog')
      await page.getByText('Vell running').waitFor()
      await page.getByRole('button', { name: 'New linked task' }).click()
      await dialog.getByRole('button', { name: 'New repo set' }).click()
      await page.getByLabel('Set name').fill('Shop')
      for (const [index, folder] of folders.entries()) {
        await dialog.getByRole('button', { name: 'Add repository' }).click()
        await first.choosePath(folder)
        await page.getByLabel('Repository name').nth(index).waitFor()
      }
      await dialog.getByRole('button', { name: 'Save' }).click()
      await page.getByLabel('Task name').fill('New checkout')
      await dialog.getByRole('button', { name: 'Start task' }).click()
      await page.getByRole('button', { name: /^api vell\/new-checkout-.* clean/ }).waitFor()
      await first.close()
    }

    const app = await openApp(options)
    const { page } = app
    const dialog = page.getByRole('dialog')
    const chip = (text: RegExp) => page.getByRole('button', { name: text })
    const projects = page.getByRole('navigation', { name: 'Project' })
    await projects.getByText('New checkout').click()
    await chip(/^api vell\/new-checkout-.* clean/).waitFor()
    const workspaces = await page.evaluate(() => window.vellDesktop.workspace.list())
    const task = workspaces.find(({ kind }: Workspace) => kind === 'repoSet')
    const repos: LinkedTaskRepo[] = task?.kind === 'repoSet' ? task.linkedTask.repos : []
    const branches = repos.map(({ workPath }) => git(workPath, 'branch', '--show-current'))
    expect(branches).toEqual([repos[0]?.branch, repos[0]?.branch])
    expect(folders.map((folder) => git(folder, 'status', '--branch', '--porcelain=v2'))).toEqual(
      before,
    )

    // A worktree for one more task would hold only one of the repositories.
    await page.getByRole('button', { name: 'New task', exact: true }).click()
    const isolated = dialog.getByRole('checkbox')
    const project = dialog.getByRole('combobox', { name: 'Project' })
    await project.selectOption('app')
    await isolated.check()
    await project.selectOption('New checkout')
    expect([await isolated.isChecked(), await isolated.isDisabled()]).toEqual([false, true])
    await dialog.getByRole('button', { name: 'Cancel' }).click()

    // What is focused is what the panels and the branch in the status bar are about.
    await page.keyboard.press('ControlOrMeta+k')
    await page.keyboard.type('a.txt')
    await page.getByRole('option', { name: 'a.txt' }).first().click()
    const editor = page.getByRole('textbox', { name: 'a.txt', exact: true })
    await editor.pressSequentially('draft ')
    await chip(/^api/).click()
    await dialog.getByRole('button', { name: 'Keep editing' }).click()
    await chip(/^app .*vell\//).click()
    await editor.getByText('draft').waitFor()
    await chip(/^api/).click()
    await dialog.getByRole('button', { name: 'Discard changes' }).click()
    await page.locator('[aria-pressed="true"]', { hasText: 'api' }).waitFor()
    expect(await editor.count()).toBe(0)
    for (const { workPath } of repos) writeFileSync(join(workPath, 'a.txt'), 'new\n')

    // A message waits for its own repository.
    const message = page.getByLabel('Commit message')
    const messageOf = async (name: string) => {
      await chip(new RegExp(`^${name} .*vell/`)).click()
      await page.locator('[aria-pressed="true"]', { hasText: name }).waitFor()
      await page.keyboard.press('ControlOrMeta+g')
      await page.getByRole('button', { name: 'Commit', exact: true }).click()
      return message.inputValue()
    }
    await messageOf('api')
    await message.fill('Of the api')
    await page.keyboard.press('ControlOrMeta+g')
    expect(await messageOf('app')).toBe('')
    await page.keyboard.press('ControlOrMeta+g')
    expect(await messageOf('api')).toBe('Of the api')
    await dialog.getByRole('button', { name: 'Cancel' }).click()
    await page.keyboard.press('ControlOrMeta+g')

    gh.fail('pr create --repo acme/api', 'no right to do that')
    await page.getByRole('button', { name: 'Ship all' }).click()
    await page.getByLabel('Commit message').fill('Check out anew')
    // The user goes to another tab meanwhile, and the outcome waits in this one.
    addHook(folders[0]!, 'pre-commit', untilGo(folders[0]!))
    await dialog.getByRole('button', { name: 'Ship all' }).click()
    await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
    await dialog.waitFor({ state: 'detached' })
    await page.getByText('Vell running').waitFor()
    writeFileSync(join(folders[0]!, '.git/go'), '')
    await page.getByText('Ship all did not complete in New checkout.').waitFor()
    await projects.getByText('New checkout').click()
    await dialog.getByText('Failed at the pull request step').waitFor()
    await dialog.getByText('no right to do that').waitFor()
    await dialog.getByText('Shipped', { exact: true }).waitFor()
    gh.fail('pr create --repo acme/api', '')
    await dialog.getByRole('button', { name: 'Retry failed' }).click()
    await dialog.getByText('Shipped', { exact: true }).nth(1).waitFor()
    const links = () => gh.pulls().map(({ body }) => body.match(/^- .*/gm))
    const [appPull, apiPull] = gh.pulls()
    expect(links()).toEqual([[`- api: ${apiPull?.url}`], [`- app: ${appPull?.url}`]])
    await dialog.getByRole('button', { name: 'Close' }).last().click()
    await page.getByRole('button', { name: 'Open the pull request of api' }).waitFor()

    // Again: nothing is left to do.
    const heads = repos.map(({ workPath }) => git(workPath, 'rev-parse', 'HEAD'))
    await page.getByRole('button', { name: 'Ship all' }).click()
    await page.getByLabel('Commit message').fill('Once more')
    await page.getByLabel('Title').press('Enter')
    await dialog.getByText('Nothing to ship').nth(1).waitFor()
    expect(repos.map(({ workPath }) => git(workPath, 'rev-parse', 'HEAD'))).toEqual(heads)
    expect(gh.pulls()).toEqual([appPull, apiPull])
    await dialog.getByRole('button', { name: 'Close' }).last().click()

    const kept = repos[1]!.workPath
    writeFileSync(join(kept, 'untracked.txt'), 'mine')
    await page.getByRole('button', { name: 'Close New checkout' }).click()
    await dialog.getByRole('button').last().click()
    await page.getByText(`worktree was preserved at ${kept}`).waitFor()
    expect(readFileSync(join(kept, 'untracked.txt'), 'utf8')).toBe('mine')
    await eventually(() => expect(existsSync(repos[0]!.workPath)).toBe(false))
  },
  START_TWICE_TIMEOUT_MS,
)
