import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { converse } from '../../dev/conversation'
import { eventually } from '../eventually'
import { practiceGh, publishOnGithub } from '../gh'
import { addHook, untilGo } from '../git'
import { createProject, openApp } from './app'
import { watchRequests } from './page-requests'

// Each goes a long way, and one starts the application twice.
vi.setConfig({ testTimeout: 120_000 })

const SETTINGS =
  '[user]\n\tname = Test\n\temail = test@example.com\n[init]\n\tdefaultBranch = main\n'

/** A project whose origin has an address on GitHub, which leads to a bare repository beside it. */
function createPublished(files: Record<string, string>) {
  const { home, folder } = createProject(files)
  writeFileSync(join(home, '.gitconfig'), SETTINGS)
  const env = { ...process.env, HOME: home }
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8', env }).trimEnd()
  const remote = join(home, 'remote.git')
  git('init', '--quiet')
  git('add', '.')
  git('commit', '--quiet', '--message', 'Start')
  publishOnGithub(git, { name: 'acme/project', remote })
  git('branch', '--quiet', '--set-upstream-to', 'origin/main')
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
  const read = (name: string) => readFileSync(join(folder, name), 'utf8')
  return { home, folder, remote, git, write, read }
}

/** Takes the place of the browser that addresses open in. */
function practiceOpener(folder: string) {
  const log = join(folder, 'opened')
  const program = join(folder, 'xdg-open')
  writeFileSync(program, `#!/bin/sh\necho "$1" >> '${log}'\n`)
  chmodSync(program, 0o755)
  return () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [])
}

function controls(page: Page) {
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const message = page.getByLabel('Commit message')
  return {
    button,
    message,
    /** Of the question in front. */
    answer: (name: string) => page.getByRole('dialog').getByRole('button', { name }).click(),
    async writeMessage(text: string) {
      await message.fill(text)
      await message.press('ControlOrMeta+Enter')
    },
  }
}

test('a commit takes what is shown or staged, and a refused one loses nothing', async () => {
  const files = { 'a.txt': 'a\n', 'b.txt': 'b\n', 'c.txt': 'c\n' }
  const { home, folder, git, write } = createPublished(files)
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  const { button, message, writeMessage } = controls(page)
  const committed = () => git('show', '--name-only', '--format=').split('\n')

  await page.getByText('Vell running').waitFor()
  for (const name of ['a.txt', 'b.txt', 'c.txt', 'new.txt']) write(name, `${name}\n`)
  await page.keyboard.press('ControlOrMeta+g')
  await page.getByText('main · 4 changed').waitFor()
  await page.keyboard.press('Control+Backquote')
  const terminal = await page.getByRole('region', { name: 'Terminal' }).boundingBox()
  await button('Commit').click()
  await page.getByText('1 new file will not be committed.').waitFor()
  // The dialog lies over the terminal too.
  const position = { x: terminal!.x + 9, y: terminal!.y + 9 }
  await page.locator('.dialog-overlay').click({ trial: true, position, timeout: 5000 })
  // A key that hides the changes takes the dialog with it, but no text.
  await message.fill('Four files')
  await page.keyboard.press('ControlOrMeta+g')
  await message.waitFor({ state: 'detached' })
  await page.keyboard.press('ControlOrMeta+g')
  await page.getByText('main · 4 changed').waitFor()
  await button('Commit').click()
  expect(await message.inputValue()).toBe('Four files')
  await page.getByRole('checkbox', { name: 'new.txt' }).check()
  await message.press('ControlOrMeta+Enter')
  await page.getByText(/^Committed [0-9a-f]{8}\.$/).waitFor()
  expect(committed()).toEqual(['a.txt', 'b.txt', 'c.txt', 'new.txt'])

  // A hook refuses: the text comes back with its reason, and git is as it was.
  git('update-index', '--skip-worktree', 'c.txt')
  for (const name of ['a.txt', 'b.txt', 'more.txt']) write(name, 'again\n')
  const hook = join(folder, '.git/hooks/pre-commit')
  mkdirSync(join(folder, '.git/hooks'), { recursive: true })
  writeFileSync(hook, '#!/bin/sh\necho "Mind the gap"\nexit 1\n')
  chmodSync(hook, 0o755)
  const state = () => [git('status', '--porcelain'), git('ls-files', '-t', '--stage')]
  const before = state()
  await page.getByText('main · 3 changed').waitFor()
  await button('Commit').click()
  await page.getByRole('checkbox', { name: 'more.txt' }).check()
  await writeMessage('A long message')
  await page.getByRole('dialog').getByText('Mind the gap').waitFor()
  expect(await message.inputValue()).toBe('A long message')
  expect(await page.getByRole('checkbox', { name: 'more.txt' }).isChecked()).toBe(true)
  expect(state()).toEqual(before)
  rmSync(hook)
  await button('Close dialog').click()

  git('add', 'b.txt')
  await button('Working').click()
  await page.getByText('1 file', { exact: true }).waitFor()
  await button('Commit').click()
  await writeMessage('Staged')
  await page.getByText(/^Committed/).waitFor()
  expect(committed()).toEqual(['b.txt'])

  // Whoever looks at other changes before a commit ends still sees those afterwards.
  git('add', 'a.txt')
  writeFileSync(hook, '#!/bin/sh\nuntil [ -e .git/go ]; do sleep 0.1; done\n')
  chmodSync(hook, 0o755)
  await button('Refresh diff').click()
  await button('Commit').click()
  await writeMessage('Slowly')
  await button('Staged').click()
  await page.getByRole('region', { name: 'Diff' }).getByTitle('more.txt', { exact: true }).waitFor()
  const requests = await watchRequests(page)
  writeFileSync(join(folder, '.git/go'), '')
  await page.getByText(/^Committed/).waitFor()
  await page.getByRole('button', { name: 'Commit', exact: true, disabled: false }).waitFor()
  expect(committed()).toEqual(['a.txt'])
  expect(requests.filter((request) => /shown-changes.*true/.test(request))).toEqual([])
  await button('Working').click()

  // However many new files there are, the dialog stays quick.
  for (let index = 0; index < 2000; index++) write(`new-${index}.txt`, '')
  await button('Staged').click()
  await page.getByText(/^main · 200\d changed$/).waitFor()
  await button('Commit').click()
  await page.getByText(/^200\d new files will not be committed\.$/).waitFor()
  expect(await page.getByRole('checkbox').count()).toBeLessThan(50)
})

test('a topic is pushed under its own name, and becomes a pull request', async () => {
  const { home, folder, remote, git, write } = createPublished({ 'a.txt': 'a\n' })
  const gh = practiceGh(join(home, 'gh'), { 'acme/project': remote })
  const opened = practiceOpener(join(home, 'gh'))
  const other = join(home, 'other')
  mkdirSync(other)
  git('switch', '--quiet', '--create', 'topic', '--track', 'origin/main')
  write('a.txt', 'new\n')
  const onRemote = () => git('ls-remote', '--heads', remote).replaceAll('\t', ' ').split('\n')
  const start = git('rev-parse', 'HEAD')

  const options = {
    home,
    folder,
    env: { PATH: gh.path },
    settings: { openToHomeOnLaunch: false },
  }
  const app = await openApp({ ...options, keepHome: true })
  const { page } = app
  const { button, answer, writeMessage } = controls(page)
  await page.getByText('Vell running').waitFor()
  await page.evaluate((path) => window.vellDesktop.workspace.create('other', path), other)
  await page.reload()
  await page.getByText('Vell running').waitFor()
  await page.keyboard.press('ControlOrMeta+g')
  await page.getByText('topic · 1 changed').waitFor()

  // Another branch is checked out while the question is open: nothing is pushed.
  await page.keyboard.press('ControlOrMeta+Shift+h')
  await writeMessage('On a topic')
  await page.getByText('Push topic to origin/topic?').waitFor()
  git('switch', '--quiet', 'main')
  git('commit', '--quiet', '--allow-empty', '--message', 'Not for the remote')
  await answer('Push')
  await page.getByRole('alert').getByText('no longer topic').waitFor()
  expect(onRemote()).toEqual([`${start} refs/heads/main`])
  git('switch', '--quiet', 'topic')

  // The user turns to another project during the commit: the push follows, and its failure waits.
  addHook(folder, 'pre-commit', untilGo(folder))
  addHook(folder, 'pre-push', 'echo "Not today"; exit 1')
  write('a.txt', 'newer\n')
  await page.getByText('topic · 1 changed').waitFor()
  await button('Commit + Push').click()
  await writeMessage('Slowly')
  await page.keyboard.press('ControlOrMeta+Shift+BracketRight')
  await page.locator('[aria-current="page"]', { hasText: 'other' }).waitFor()
  await page.getByText('Vell running').waitFor()
  write('.git/go', '')
  await page.getByText('Push the branch of project?').waitFor()
  await answer('Push')
  await page.getByText('A Git action failed in project.').waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+BracketLeft')
  await page
    .getByRole('alert')
    .getByText(/saved locally, but Push did not complete/)
    .waitFor()

  addHook(folder, 'pre-push', 'exit 0')
  await button('Push').click()
  await answer('Push')
  await page.getByText('Branch pushed.').waitFor()
  const head = git('rev-parse', 'topic')
  expect(onRemote()).toEqual([`${start} refs/heads/main`, `${head} refs/heads/topic`])

  await button('PR').click()
  await page.getByLabel('Title').fill('My topic')
  await button('Create PR').click()
  await page.getByText('Pull request created.').waitFor()
  await button(/^Open PR #1/).waitFor()
  const [pull] = gh.pulls()
  expect(pull).toMatchObject({ title: 'My topic', base: 'main', branch: 'topic' })
  await eventually(() => expect(opened()).toEqual([pull?.url]))
  await app.close()

  const { page: later } = await openApp(options)
  await later.getByText('Vell running').waitFor()
  await later.keyboard.press('ControlOrMeta+g')
  await later.getByRole('button', { name: 'Open PR #1' }).waitFor()
})

test('what is rejected goes back to its staged text, unless it has changed since', async () => {
  const { home, folder, git, write, read } = createPublished({
    'a.txt': 'committed\n',
    'link.txt': 'no link\n',
  })
  write('a.txt', 'staged\n')
  git('add', '.')
  rmSync(join(folder, 'link.txt'))
  symlinkSync('a.txt', join(folder, 'link.txt'))
  write('a.txt', 'working\n')
  write('new.txt', 'new\n')
  const staged = git('diff', '--cached')
  const settings = { openToHomeOnLaunch: false, permissionMode: 'trusted' } as const
  const { page } = await openApp({ home, folder, settings })
  await page.getByText('Vell running').waitFor()
  await page.keyboard.press('ControlOrMeta+g')
  await page.getByText('4 files', { exact: true }).waitFor()
  git('checkout', '--', 'link.txt')
  await page.getByText('2 files', { exact: true }).waitFor()
  expect(await page.getByRole('button', { name: /^link\.txt/ }).count()).toBe(0)

  await converse(page, 'write by-agent.txt: hello')
  await page.getByText('3 files', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Files touched in this session' }).click()
  await page.getByText('1 file', { exact: true }).waitFor()
  await page.getByRole('button', { name: /^by-agent\.txt/ }).waitFor()
  await page.getByRole('button', { name: 'Files touched in this session' }).click()
  rmSync(join(folder, 'by-agent.txt'))

  const reject = page.getByRole('button', { name: 'Discard changes in shown files' })
  const confirm = page.getByRole('dialog').getByRole('button', { name: 'Reject' })

  await page.getByText('2 files', { exact: true }).waitFor()
  await reject.click()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).last().click()
  await eventually(async () =>
    expect(await reject.evaluate((button) => button === document.activeElement)).toBe(true),
  )
  await reject.click()
  write('new.txt', 'written by somebody else\n')
  await confirm.click()
  await page.getByRole('alert').getByText('no longer current').waitFor()
  expect([read('a.txt'), read('new.txt')]).toEqual(['working\n', 'written by somebody else\n'])

  // The list has taken up the change meanwhile.
  await page.getByRole('button', { name: /^new\.txt/ }).click()
  await page.getByRole('cell', { name: 'written by somebody else' }).waitFor()
  await reject.click()
  await confirm.click()
  await page.getByText('All changes are staged').waitFor()
  expect(read('a.txt')).toBe('staged\n')
  expect(existsSync(join(folder, 'new.txt'))).toBe(false)
  expect(git('diff', '--cached')).toBe(staged)
  await page.getByRole('button', { name: 'Staged', exact: true }).click()
  await page.getByRole('button', { name: /^a\.txt/ }).waitFor()
})

test('what is marked in the changes is copied whole, also once it has left the screen', async () => {
  const { home, folder, write } = createPublished({ 'a.txt': '' })
  const lines = Array.from({ length: 300 }, (_, n) => (n % 9 === 4 ? '' : `line ${n}`))
  write('long.txt', lines.join('\n'))
  const names = Array.from({ length: 90 }, (_, n) => `more-${10 + n}.txt`)
  for (const name of names) write(name, `in ${name}`)
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  const { keyboard, mouse } = page
  await page.getByText('Vell running').waitFor()
  await keyboard.press('ControlOrMeta+g')
  const file = (name: RegExp) => page.getByRole('button', { name })
  const line = (name: string) => page.getByRole('cell', { name, exact: true })
  const copy = async () => {
    await keyboard.press('ControlOrMeta+c')
    return page.evaluate(() => navigator.clipboard.readText())
  }
  await file(/^long/).click()

  const first = (await line('line 2').boundingBox())!
  await mouse.move(first.x + 1, first.y + 5)
  await mouse.down()
  await mouse.move(first.x + 150, first.y + 50, { steps: 3 })
  await line('line 48').evaluate((cell) => cell.scrollIntoView())
  // Let go beside the changes, it ends there all the same.
  const last = (await line('line 66').boundingBox())!
  await mouse.move(first.x - 300, last.y + 5, { steps: 3 })
  await mouse.up()
  await mouse.move(first.x, first.y)
  await mouse.wheel(0, 20_000)
  await file(/^more-99/).waitFor()
  expect((await copy()).split('\n')).toEqual([...lines.slice(2, 66), ''])

  // A mark may also end where the last click was, files away.
  await file(/^more-99/).click()
  await line('in more-99.txt').click()
  await mouse.wheel(0, -20_000)
  await line('line 2').click({ modifiers: ['Shift'], position: { x: 1, y: 5 } })
  const copied = await copy()
  expect(copied).toContain(lines.slice(2).join('\n'))
  expect(copied.match(/^more-.*/gm)).toEqual(names)
})

test('a commit ends without its pane, and its hook without the application', async () => {
  const { home, folder, git, write, read } = createPublished({ 'a.txt': 'a\n' })
  write('a.txt', 'staged\n')
  git('add', '.')
  write('a.txt', 'not staged\n')
  const app = await openApp({
    home,
    folder,
    keepHome: true,
    settings: { openToHomeOnLaunch: false },
  })
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const { page } = app
  const { button, message, writeMessage } = controls(page)
  const pause = `touch .git/reached; ${untilGo(folder)}; rm .git/go .git/reached`
  const isReached = () => expect(existsSync(join(folder, '.git/reached'))).toBe(true)
  async function openCommit() {
    await button('Working').click()
    await button('Commit').click()
  }
  await page.getByText('Vell running').waitFor()
  await page.keyboard.press('ControlOrMeta+g')

  addHook(folder, 'pre-commit', `${pause}; echo "Mind the gap"; exit 1`)
  await openCommit()
  await writeMessage('Partly')
  await eventually(isReached)
  await button('Close diff viewer').click()
  write('.git/go', '')
  await page.getByText('A Git action failed in project.').waitFor()
  await page.keyboard.press('ControlOrMeta+g')
  await page.getByRole('alert').getByText('Mind the gap').waitFor()

  const aside = 'cp a.txt .git/aside; git show :a.txt > a.txt'
  addHook(folder, 'pre-commit', `${aside}; ${pause}; echo "Checked"; mv .git/aside a.txt`)
  await openCommit()
  expect(await message.inputValue()).toBe('Partly')
  await writeMessage('Partly')
  await eventually(isReached)
  await app.end()
  expect(read('a.txt')).toBe('staged\n')
  write('.git/go', '')
  await eventually(() => expect(git('log', '-1', '--format=%s')).toBe('Partly'))
  expect(read('a.txt')).toBe('not staged\n')
})

test("a repository's own command runs only once the user trusts it", async () => {
  const files = { 'a.txt': 'a\n', 'b.txt': 'b\n', '.gitattributes': 'a.txt filter=own\n' }
  const { home, folder, git, write } = createPublished(files)
  write('b.txt', 'stashed\n')
  git('stash', '--quiet')
  write('b.txt', 'committed\n')
  git('commit', '--quiet', '--all', '--message', 'Other')
  expect(() => git('stash', 'pop', '--quiet')).toThrow()
  write('a.txt', 'c\n')
  write('new.txt', 'new\n')
  git('config', 'filter.own.clean', 'touch .git/sprung; cat')
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: true } })
  const command = page.getByText('configuration: touch .git/sprung; cat')
  await command.waitFor()
  expect(await page.getByText('No working tree changes').count()).toBe(0)

  await page.keyboard.press('ControlOrMeta+g')
  const diff = page.getByRole('region', { name: 'Diff' })
  await diff.locator(command).waitFor()
  expect(await page.getByText('Working tree is clean').count()).toBe(0)
  expect(existsSync(join(folder, '.git/sprung'))).toBe(false)
  await diff.getByRole('button', { name: 'Trust workspace' }).click()
  await page.getByText('main · 3 changed').waitFor()

  // A file in conflict does not pass for a new one.
  await page.keyboard.press('ControlOrMeta+Shift+e')
  const chip = (name: string) => page.getByRole('treeitem', { name: `${name} U` }).locator('.badge')
  expect(await chip('new.txt').getAttribute('class')).toContain('success')
  expect(await chip('b.txt').getAttribute('class')).not.toContain('success')
})
