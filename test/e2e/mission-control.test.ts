import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type AgentScript, readCommands, readLog, scriptEnv } from '../../dev/agent/testing'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { accessibilityFaults } from './axe'

async function openProject(script: (home: string) => AgentScript = () => ({})) {
  const { home, folder } = createProject({ 'notes.txt': 'Hello' })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args], {
      cwd: folder,
    })
  git('init', '--quiet')
  const log = join(home, 'agent.log')
  const { page, choosePath } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false, defaultModel: 'swift' },
    env: scriptEnv(script(home), log),
  })
  await page.getByText(/running \(PID/).waitFor()
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const view = page.getByRole('region', { name: 'Mission Control' })
  const launcher = page.getByRole('dialog', { name: 'New task' })
  return {
    ...{ page, home, folder, git, button, view, launcher },
    /** Another project, which is shown from then on. */
    async openOther() {
      mkdirSync(join(home, 'other'))
      await button('Open project folder').click()
      await choosePath(join(home, 'other'))
      await page.getByText('Starts in other').waitFor()
    },
    task: launcher.getByRole('textbox', { name: 'Task' }),
    composer: page.getByRole('main').getByRole('textbox'),
    card: (text: string) => view.getByRole('listitem').filter({ hasText: text }),
    starts: () => readLog(log).filter(({ event }) => event === 'start'),
    prompts: () => readCommands(log, 'prompt').map(({ message }) => message),
  }
}

test('a task goes into a worktree of the chosen project, and is reviewed there when it is done', async () => {
  const { page, home, folder, git, button, view, launcher, task, card, starts, openOther } =
    await openProject((home) => ({
      on: {
        prompt: [{ run: [{ wait: { file: join(home, 'go-on') } }, { say: 'Done.' }] }],
      },
    }))
  await openOther()
  await button('Mission Control').click()
  await card('project · idle').waitFor()
  const pressBeside = () => page.mouse.click(5, 5)
  await view.getByRole('button', { name: 'New task' }).click()
  await pressBeside()
  await launcher.waitFor({ state: 'detached' })
  await view.getByRole('button', { name: 'New task' }).click()
  await launcher.getByRole('combobox', { name: 'Project' }).selectOption('project')
  await launcher.getByRole('checkbox').check()

  // What is written stays, and goes on.
  await task.fill('Add a ')
  await pressBeside()
  await page.keyboard.type('greeting')
  await task.hover()
  await page.mouse.down()
  await page.mouse.move(5, 5)
  await page.mouse.up()
  await button('Start task').click()
  await launcher
    .getByRole('alert')
    .getByText(/commit/)
    .waitFor()
  await launcher.locator(':focus').waitFor()

  git('add', '.')
  git('commit', '--quiet', '--message', 'Begin')
  await task.press('ControlOrMeta+Enter')
  await launcher.waitFor({ state: 'detached' })
  await page.locator('.chat-row').getByText('Add a greeting').waitFor()
  const [first, launched] = [starts()[0], starts().at(-1)]
  expect(launched?.cwd).not.toBe(folder)
  const rules = ({ args, env }: Record<string, unknown> = {}) => [
    (args as string[]).filter((arg) => arg.endsWith('.ts')),
    Object.entries(env as object).filter(([name]) => name.endsWith('PERMISSION_MODE')),
  ]
  expect(rules(first).flat().length).toBeGreaterThan(1)
  expect(rules(launched)).toEqual(rules(first))

  await button('project').click()
  await page.locator('.chat-row').first().waitFor({ state: 'detached' })
  await button('Mission Control').click()
  await card('Add a greeting · working').waitFor()
  writeFileSync(join(String(launched?.cwd), 'greeting.txt'), 'Good morning')
  writeFileSync(join(home, 'go-on'), '')
  await card('Add a greeting · completed').getByRole('button', { name: 'Review' }).click()
  await page.getByRole('region', { name: 'Diff' }).getByText('greeting.txt').first().waitFor()
  expect(existsSync(join(folder, 'greeting.txt'))).toBe(false)
})

test('a task outlives a question about unsaved edits, and an agent that does not start', async () => {
  const { page, button, launcher, task, composer } = await openProject(() => ({
    start: [[], [{ exit: 1 }], [{ exit: 1 }]],
  }))
  await page.keyboard.press('ControlOrMeta+Shift+e')
  await page.getByRole('treeitem', { name: 'notes.txt' }).click()
  await page.locator('.cm-content').click()
  await page.keyboard.type('unsaved')
  await button('New task').click()
  await task.fill('Tidy up\nall of it')
  await launcher.getByRole('checkbox').check()
  await button('Start task').click()
  await button('Keep editing').click()
  await launcher.getByRole('checkbox').uncheck()
  expect(await task.inputValue()).toBe('Tidy up\nall of it')
  expect(await launcher.getByRole('alert').count()).toBe(0)

  await button('Start task').click()
  await launcher.waitFor({ state: 'detached' })
  await eventually(async () =>
    expect(await composer.and(page.locator('textarea')).inputValue()).toBe('Tidy up\nall of it'),
  )
  // Or quitting would ask about them.
  await button(/^Save/).click()
  await page.getByText('modified', { exact: true }).waitFor({ state: 'detached' })
})

test('a task that is stopped while its agent starts returns to the message box and never runs', async () => {
  const { page, home, button, launcher, task, composer, prompts, openOther } = await openProject(
    (home) => ({ start: [[], [{ wait: { file: join(home, 'go-on') } }]] }),
  )
  await button('New task').click()
  await task.fill('Tidy up')
  await button('Start task').click()
  await launcher.waitFor({ state: 'detached' })
  await openOther()
  await button('project').click()
  await composer.fill('But first')
  await button('Stop generating').click()
  await eventually(async () => expect(await composer.inputValue()).toBe('Tidy up\n\nBut first'))
  expect(await button('Stop generating').count()).toBe(0)

  writeFileSync(join(home, 'go-on'), '')
  await page.getByText(/running \(PID/).waitFor()
  await composer.press('Enter')
  await page.locator('.chat-row').getByText('But first').first().waitFor()
  await eventually(() => expect(prompts()).toEqual(['Tidy up\n\nBut first']))
})

test('a session that waits for approval and a paused workflow need attention; the workflow goes on from here', async () => {
  const { page, button, view, composer, card } = await openProject()
  const say = async (text: string) => {
    await composer.fill(text)
    await composer.press('Enter')
  }
  await say('write a.txt: one')
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('ControlOrMeta+n')
  await page.locator('.chat-row').first().waitFor({ state: 'detached' })
  await say('/workflows run tour')
  await button('Mission Control').click()
  await view.getByText('2 needs attention').waitFor()
  await card('needs approval').waitFor()

  expect(await accessibilityFaults(page)).toEqual([])
  await button('Proceed').press('Enter')
  await view
    .getByRole('list', { name: 'Workflow activity' })
    .getByText('completed', { exact: true })
    .waitFor()
  await view.getByText('1 needs attention').waitFor()
  expect(await view.locator(':focus').innerText()).toContain('completed')
})
