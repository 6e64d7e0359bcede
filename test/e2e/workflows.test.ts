import {
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, qorAgent, readLog, scriptEnv } from '../../dev/agent/testing'
import type { RunRecord } from '../../dev/agent/workflows/run-file'
import { converse } from '../../dev/conversation'
import { eventually } from '../eventually'
import { globalRunFolder, localRunFolder, writeRun, writeSession } from '../workflow-runs'
import { createProject, openApp } from './app'

const LONG = { timeout: 120_000 }

async function open(
  project: ReturnType<typeof createProject> & { keepHome?: boolean },
  more: object = {},
  script: AgentScript = {},
) {
  const log = join(project.home, 'agent.log')
  const { page, close } = await openApp({
    ...project,
    settings: { openToHomeOnLaunch: false, ...more },
    env: scriptEnv(script, log),
  })
  await page.getByText(/running \(PID/).waitFor()
  const panel = page.getByRole('region', { name: 'Workflow runs' })
  const button = (name: string | RegExp) => panel.getByRole('button', { name })
  const runs = globalRunFolder(project.home, realpathSync(project.folder))
  const runFile = (start = ''): RunRecord => {
    const name = readdirSync(runs).find((one) => one.startsWith(start) && one.endsWith('.json'))!
    return JSON.parse(readFileSync(join(runs, name), 'utf8'))
  }
  return { page, close, panel, button, log, runFile }
}

async function say(page: Page, text: string): Promise<void> {
  const composer = page.locator('textarea:visible').last()
  await composer.fill(text)
  await composer.press('Enter')
}

test(
  'the tour advances, pauses, resumes and completes, in a project opened through a link',
  LONG,
  async () => {
    const { home, folder } = createProject({ 'README.md': '# Shop', 'cart.ts': '// TODO: sum' })
    const link = join(home, 'link')
    symlinkSync(folder, link)
    const { page, panel, button, runFile } = await open({ home, folder: link })
    await say(page, '/workflows run tour')
    await button(/^tour (running|paused) link [0-4]\/5 agents/).click()

    const phases = panel.locator('.workflow-phases > li')
    await panel.getByText('Ready for the report · Resume to have it written').waitFor()
    expect(await phases.allTextContents()).toEqual([
      '1Survey2/2 agents',
      '2Review2/2 agents',
      '3Report0/1 agents',
    ])
    await page.getByRole('button', { name: 'Close session tab' }).click()
    await page.getByRole('button', { name: 'Keep working' }).click()
    await page.getByRole('button', { name: 'Open workflow runs' }).getByText('1 workflow').click()
    await button(/^tour paused/).click()
    await button('Resume run').click()
    await panel.getByText('Resume requested').waitFor()
    await panel.locator('.workflow-run-heading').getByText('completed').waitFor()

    const { status, tokenUsage, logs, script } = runFile()
    expect(status).toBe('completed')
    expect(await panel.getByRole('definition').allTextContents()).toEqual([
      '5/5',
      `${tokenUsage!.total} tok`,
      `$${tokenUsage!.cost!.toFixed(4)}`,
    ])
    const tab = async (name: string) => {
      await panel.getByRole('tab', { name }).click()
      return panel.getByRole('tabpanel', { name }).textContent()
    }
    expect(await tab('Script')).toBe(script)
    expect(await tab('Logs')).toBe(logs.join('\n'))
    expect(await tab('Results')).toMatch(/5 sections.*holds 2 files.*Open ends1 itemcart\.ts.*Shop/)

    await button('All workflow runs').press('Enter')
    const card = button(/^tour completed link 5\/5 agents/)
    expect(await card.evaluate((element) => element === document.activeElement)).toBe(true)
    await page.keyboard.press('Escape')
    await page.getByText(/^Started the workflow run/).waitFor()
    expect(await page.getByRole('main').innerText()).not.toContain('resume')
    await say(page, '/Workflows ')
    await card.waitFor()
    await page.getByRole('button', { name: 'New session in this project' }).click({ delay: 100 })
    await page.getByText('Your technical director').waitFor()
  },
)

test.each(['vell', 'qor'])(
  'an abort reaches the session of its run, and leaves the shown chat alone (%s)',
  LONG,
  async (engine) => {
    const project = createProject()
    const other = join(project.home, 'other')
    mkdirSync(other)
    const qor = { vellEngine: 'qor', vellExecutablePath: await qorAgent(join(project.home, 'bin')) }
    const { page, panel, button, log, runFile } = await open(project, engine === 'qor' ? qor : {})
    await page.evaluate((path) => window.vellDesktop.workspace.create('other', path), other)
    await say(page, '/workflows run tour')
    await button(/^tour/).waitFor()
    await page.reload()
    await page.getByRole('button', { name: 'other', exact: true }).first().click()
    await converse(page, 'list')
    const runtimes = () => page.evaluate(() => window.vellDesktop.session.listRuntimes())
    await eventually(async () =>
      expect((await runtimes()).map(({ activity }) => activity)).not.toContain('working'),
    )
    const rows = page.locator('.chat-row')
    const [chat, before] = [await rows.count(), await runtimes()]

    await page.getByRole('button', { name: 'Remove project', exact: true }).click()
    const question = page.getByRole('dialog', { name: 'Remove workspace' })
    await question.getByText('Vell is still working').waitFor()
    await page.keyboard.press('Escape')

    await page.getByRole('button', { name: 'All Workflows' }).click()
    await button(/^tour/).click()
    await button('Abort run').click()
    await panel.locator('.workflow-run-heading').getByText('stopped').waitFor()
    const { runId, status } = runFile()
    expect(status).toBe('aborted')
    const entries = readLog(log)
    const stops = entries.filter(({ command }) => command?.message === `/workflows stop ${runId}`)
    expect(stops.map(({ pid }) => pid)).toEqual([before.find(({ active }) => !active)?.pid])
    await button('Close workflow runs').click()
    expect(await rows.count()).toBe(chat)
    expect(await runtimes()).toEqual(before)
  },
)

test(
  'after the offer is taken and the agent restarted, a step shows its whole session',
  LONG,
  async () => {
    const project = createProject()
    const folder = join(project.home, '.vell', 'workflows')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'settings.json'), '{broken')
    const { page, panel, button } = await open(project, { defaultModel: 'swift' })
    const openStep = async (runs: number) => {
      await say(page, '/workflows run tour')
      await eventually(async () => expect(await button(/^tour paused.*4\/5/).count()).toBe(runs))
      await button(/^tour/).first().click()
      await button(/count files/).click()
    }
    await openStep(1)
    await panel.getByText('Survey · captured workflow history').waitFor()
    await button('Enable full transcripts for future runs').click()
    await panel.getByText('Enabled globally. Reload Vell before the next workflow run.').waitFor()
    const kept = readdirSync(folder).filter((name) => name.startsWith('settings.json.'))
    expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(['{broken'])

    await button('Close workflow runs').click()
    await page.evaluate(() => window.vellDesktop.vell.restart())
    await page.getByText(/running \(PID/).waitFor()
    await openStep(2)
    await panel.getByText('Survey · full session transcript').waitFor()
    await panel.getByText('toolResult · toolResult').waitFor()
    expect(await button(/^Enable/).count()).toBe(0)
  },
)

test(
  'runs of other projects and of a hostile one are shown, and polls disturb no reader',
  LONG,
  async () => {
    const project = createProject()
    const { home, folder } = project
    const elsewhere = join(home, 'elsewhere')
    writeSession(home, elsewhere, '2026_far')
    writeRun(globalRunFolder(home, elsewhere), 'far', { status: 'running', sessionId: 'far' })
    const local = localRunFolder(folder)
    const agents = Array.from({ length: 100_000 }, (_, id) => ({
      id,
      label: `a${id}`,
      status: 'done',
    }))
    writeRun(local, 'crowd', { agents })
    symlinkSync('/dev/zero', join(local, 'zero.json'))
    const deep = JSON.parse(`${'{"in":'.repeat(600)}1${'}'.repeat(600)}`)
    const items = Array.from({ length: 30 }, (_, size) => ({ name: `part ${size}`, size }))
    const result = { items, deep: { in: { in: { in: { in: { in: { in: { in: 1 } } } } } } } }
    writeRun(local, 'read', { status: 'running', result, args: deep })
    const { page, panel, button } = await open(project)

    await page.getByRole('button', { name: 'All Workflows' }).click()
    await button(/^flow far running elsewhere/).click()
    await button('Abort run').click()
    await panel.getByText('Vell is not running for this workspace, so the run cannot be').waitFor()

    await page.getByRole('button', { name: 'Workflows', exact: true }).click()
    await button(/^flow crowd.*100000\/100000 agents/).click()
    await panel.getByText('+ 99000 more items').waitFor()
    expect(await panel.locator('.workflow-agents > button').count()).toBe(1000)
    await panel.getByTitle('All workflow runs').click()
    expect(await button(/^flow far/).count()).toBe(0)

    await button(/^flow read/).click()
    await panel.getByRole('tab', { name: 'Results' }).click()
    for (let level = 0; level < 6; level++)
      await button(/^In 1 field/)
        .last()
        .click()
    await panel.getByText('Nested details hidden').selectText()
    const body = panel.getByRole('tabpanel')
    const view = () => body.evaluate(({ scrollTop }) => [scrollTop, getSelection()?.toString()])
    const before = await view()
    expect(before).toEqual([expect.toSatisfy((top) => top > 0), 'Nested details hidden'])
    const tokenUsage = { input: 1, output: 2, total: 3 }
    writeRun(local, 'read', { status: 'running', result: { ...result, more: 1 }, tokenUsage })
    await panel.getByText('3 sections').waitFor()
    expect(await view()).toEqual(before)

    await panel.getByText('Nested details hidden').click({ button: 'right' })
    await page.getByRole('menuitem', { name: /^Copy/ }).first().click()
    expect(await panel.isVisible()).toBe(true)
    await page.locator('textarea:visible').click({ position: { x: 5, y: 5 } })
    await panel.waitFor({ state: 'detached' })

    const toggle = page.getByRole('button', { name: 'Open workflow runs' })
    await toggle.click()
    await panel.getByText('No runs for this session').waitFor()
    await toggle.click()
    await panel.waitFor({ state: 'detached' })
  },
)

test('a refusal that comes after the panel was closed is told all the same', async () => {
  const project = createProject()
  const gate = { file: join(project.home, 'gate') }
  const refusal = [{ wait: gate }, { reply: { success: false } }]
  const { page, button } = await open(
    project,
    { defaultModel: 'swift' },
    { on: { prompt: [[{ ordinary: true }], refusal] } },
  )
  await say(page, '/workflows run tour')
  await button(/^tour paused/).click()
  await button('Abort run').click()
  expect(await button('Resume run').isDisabled()).toBe(true)
  await button('Close workflow runs').click()
  writeFileSync(gate.file, '')
  await page.getByText('tour: The control command could not be sent to Vell.').waitFor()
})

test(
  'after a restart, a run whose session was never written goes on, and another names its session',
  LONG,
  async () => {
    const { home, folder } = createProject()
    const options = { defaultModel: 'swift', resumeLastSession: false }
    const before = await open({ home, folder, keepHome: true }, options)
    await say(before.page, '/workflows run tour')
    await before.button(/^tour paused/).waitFor()
    await before.close()

    const cwd = realpathSync(folder)
    writeSession(home, cwd, '2026_old', 'Tidy up', [{ role: 'user', content: 'Hi' }])
    writeRun(globalRunFolder(home, cwd), 'old', { status: 'failed', sessionId: 'old' })
    const { page, runFile } = await open({ home, folder }, options)
    const status = page.getByRole('button', { name: 'Open workflow runs' })
    await status.getByText('1 workflow').waitFor()
    await page.getByRole('button', { name: 'Mission Control' }).first().click()
    const runs = page.getByRole('list', { name: 'Workflow activity' })
    await runs.getByRole('button', { name: 'Retry' }).click()
    await page.getByText('flow old: This run belongs to the session “Tidy up”. Open').waitFor()
    await runs.getByRole('button', { name: 'Proceed' }).click()
    await status.getByText('workflows', { exact: true }).waitFor()
    expect(runFile('tour').status).toBe('completed')
  },
)
