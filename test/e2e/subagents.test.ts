import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  type AgentScript,
  qorAgent,
  readCommands,
  readLog,
  scriptEnv,
} from '../../dev/agent/testing'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { accessibilityFaults } from './axe'
import { watchRequests } from './page-requests'

/** The subagents stop halfway until `goOn` is called. */
async function openChat(
  engine: 'vell' | 'qor',
  on: (home: string) => AgentScript['on'] = () => ({}),
) {
  const { home, folder } = createProject({ 'README.md': 'A parser lives here.' })
  const log = join(home, 'agent.log')
  const gate = join(home, 'go-on')
  const { page } = await openApp({
    home,
    folder,
    settings: {
      openToHomeOnLaunch: false,
      defaultModel: 'swift',
      ...(engine === 'qor' && {
        vellEngine: engine,
        vellExecutablePath: await qorAgent(join(home, 'bin')),
      }),
    },
    env: scriptEnv({ subagents: [{ wait: { file: gate } }], on: on(home) }, log),
  })
  await page.getByText(/running \(PID/).waitFor()
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const panel = page.getByRole('region', { name: 'Subagents' })
  const composer = page.getByRole('main').getByRole('textbox')
  return {
    ...{ page, panel, button, home, log },
    row: (agent: string) => panel.getByRole('listitem').getByRole('button', { name: agent }),
    goOn: () => writeFileSync(gate, ''),
    async say(text: string) {
      await composer.fill(text)
      await composer.press('Enter')
    },
  }
}

test.each(['vell', 'qor'] as const)(
  '%s: two subagents are counted, listed and read',
  async (engine) => {
    const { page, panel, button, row, say, goOn } = await openChat(engine)
    await say('delegate the parser')
    await button('Subagents, 2 running').waitFor()
    await page.getByTitle('Open subagent panel').click()
    await row('reviewer').waitFor()
    await row('scout').press('Enter')
    // Only one of the engines lets a running subagent be read.
    await panel
      .getByText(engine === 'qor' ? 'I look at which files' : 'The full transcript shows when')
      .waitFor()

    goOn()
    await panel.locator('.chat-row').getByText('Lines in my list: 1.').waitFor()
    expect(await panel.getByText('I look at which files').count()).toBe(1)
    await button('Subagents').waitFor()
    await page.getByText('Both subagents have reported').waitFor()
    // The keys have followed into the transcript.
    await page.keyboard.press('Enter')
    await button('Finished 2').click()
    await row('reviewer').click()
    await panel.getByText(/My search for "parser" began with: README/).waitFor()

    await page.keyboard.press('ControlOrMeta+n')
    await panel.getByText('No subagents in this chat yet.').waitFor()
    await page.getByRole('button', { name: 'delegate the parser' }).first().click()
    await button('Finished 2').click()
    await row('scout').click()
    await panel.getByText('Lines in my list: 1.').waitFor()
  },
)

test('subagents are there after a look at another session, also when they ended meanwhile', async () => {
  const { page, panel, button, row, say, goOn } = await openChat('vell')
  const leave = async () => {
    await page.keyboard.press('ControlOrMeta+n')
    await panel.getByText('No subagents in this chat yet.').waitFor()
  }
  const comeBack = () => page.getByRole('button', { name: 'delegate the parser' }).first().click()
  await say('delegate the parser in background')
  await page.getByText('Two subagents work on it').waitFor()
  await button('Subagents, 2 running').click()
  await leave()
  await comeBack()
  await button('Subagents, 2 running').waitFor()

  await leave()
  goOn()
  await comeBack()
  await button('Finished 2').click()
  await row('scout').click()
  await panel.getByRole('heading', { name: 'Final output' }).waitFor()
})

test('a background transcript grows beside the conversation, and asking for it leaves no trace', async () => {
  const { page, panel, button, row, say, goOn, log } = await openChat('vell')
  const chat = page.locator('.chat-row:not(.transcript *)')
  const polls = () =>
    readCommands(log, 'prompt').filter(({ message }) => String(message).startsWith('/subagents-'))
      .length
  const morePolls = async (count: number) => {
    const wanted = polls() + count
    await eventually(() => expect(polls()).toBeGreaterThanOrEqual(wanted))
  }
  await say('delegate the parser in background')
  await chat.getByText('Two subagents work on it').waitFor()
  await button('Subagents, 2 running').click()
  await row('scout').click()
  await panel.getByText('find: README.md').waitFor()

  // Polls without news change nothing anywhere in the window.
  await morePolls(1)
  const changes = await page.evaluateHandle(() => {
    const seen: string[] = []
    new MutationObserver((records) => {
      for (const { target } of records) seen.push(target.parentElement?.className ?? '')
    }).observe(document.querySelector('.app')!, {
      subtree: true,
      childList: true,
      characterData: true,
    })
    return seen
  })
  await morePolls(2)
  expect(await changes.jsonValue()).toEqual([])

  // Behind another view, the time of a poll passes without one.
  await button('Timeline').click()
  await page.getByRole('heading', { name: 'Agent Timeline' }).waitFor()
  const requests = await watchRequests(page)
  const hasFetched = () => requests.some((request) => request.includes('get-transcript'))
  await page.waitForTimeout(2500)
  expect(hasFetched()).toBe(false)
  await button('Chat').click()
  await eventually(() => expect(hasFetched()).toBe(true))

  // The parent is in the middle of a turn, waiting for an answer.
  await say('ask Go on?: Yes, No')
  await page.getByRole('main').getByText('Go on?', { exact: true }).first().waitFor()
  goOn()
  await panel.getByRole('heading', { name: 'Final output' }).waitFor()
  expect(await panel.getByText('Lines in my list: 1.').count()).toBe(2)
  expect(await panel.getByText('Could not refresh.').count()).toBe(0)
  await page.getByRole('main').getByRole('button', { name: /Yes/ }).first().click()
  await button('Send message').waitFor()

  expect((await chat.allInnerTexts()).join()).not.toContain('inspect')
  const history = await page.evaluate(() => window.vellDesktop.session.getMessages())
  expect(JSON.stringify(history)).not.toContain('inspect')
})

test('a slow answer is waited for, and no row is left running when the agent is killed', async () => {
  const { page, panel, button, row, say, log, home } = await openChat('qor', (home) => ({
    get_subagent_messages: [[{ wait: { file: join(home, 'answer') } }, { ordinary: true }]],
  }))
  const fetches = () => readCommands(log, 'get_subagent_messages').length
  await say('delegate the parser')
  await button('Subagents, 2 running').click()
  await row('scout').click()
  await eventually(() => expect(fetches()).toBe(1))
  // Coming back to the chat asks anew, but not beside the request that is under way.
  await button('Timeline').click()
  await button('Chat').click()
  await page.waitForTimeout(1500)
  expect(fetches()).toBe(1)
  writeFileSync(join(home, 'answer'), '')
  await panel.getByText('I look at which files').waitFor()

  process.kill(readLog(log).findLast(({ event }) => event === 'start')!.pid, 'SIGKILL')
  await button('Subagents').waitFor()
  await panel.getByText('Could not refresh.').waitFor()
  await button('Back to list').click()
  await button('Finished 2').click()
  expect(await panel.getByRole('img', { name: 'Stopped' }).count()).toBe(2)
  expect(await page.getByRole('main').locator('.spinning').count()).toBe(0)
})

test('an agent that is spared for its subagents says which permission mode it still has', async () => {
  const { page, panel, button, row, say, log } = await openChat('vell')
  const notice = page.getByText(/Vell stays in “Ask before edits” mode/)
  const starts = () => readLog(log).filter(({ event }) => event === 'start')
  await say('delegate the parser in background')
  await page.getByText('Two subagents work on it').waitFor()
  await button('Send message').waitFor()
  await button('Subagents, 2 running').press('Enter')
  await row('scout').press('Enter')
  await panel.getByText('find: README.md').waitFor()
  expect(await notice.count()).toBe(0)

  await button('Ask before edits').or(button('Ask edits')).click()
  await button('Plan / Read-only').click()
  await notice.waitFor()
  await button('Plan / Read-only').or(button('Read-only')).click()
  await page.locator('.permission-menu [aria-current=true]').click()
  await page.locator('.permission-menu .menu').waitFor({ state: 'detached' })
  await page.evaluate(() => window.vellDesktop.permissionRules.setWorkspaceTrust(true))
  expect(starts()).toHaveLength(1)
  expect(await accessibilityFaults(page)).toEqual([])

  await button('Stop them and switch now').press('Enter')
  await notice.waitFor({ state: 'detached' })
  await eventually(() =>
    expect(starts()[1]?.env).toMatchObject({ VELL_DESKTOP_PERMISSION_MODE: 'plan-readonly' }),
  )
})

test('the keys stay in the list when their subagent ends, and a flood of rows is counted', async () => {
  const runs = Array.from({ length: 2000 }, (_, index) => ({ id: `run-${index}` }))
  const snapshot = JSON.stringify({ kind: 'vell-subagents.async-status-snapshot', runs })
  const flood = {
    ...{ type: 'extension_ui_request', id: 'flood', method: 'setWidget' },
    ...{ widgetKey: 'subagent-async', widgetLines: [`VELL_SUBAGENT_ASYNC_JSON:${snapshot}`] },
  }
  const { page, panel, button, row, say, goOn } = await openChat('vell', () => ({
    prompt: [[{ ordinary: true }], [{ send: flood }, { ordinary: true }]],
  }))
  await say('delegate the parser')
  await button('Subagents, 2 running').press('Enter')
  await row('reviewer').focus()
  goOn()
  await button('Finished 2').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await panel.locator('.chat-row').getByText('Lines in my list: 1.').waitFor()
  await button('Send message').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button('Back to list').press('Enter')

  await say('hello')
  await panel.getByText(/^\+ 1,?500 more items/).waitFor()
  expect(await panel.locator('li').count()).toBe(500)
  await panel.getByRole('button', { name: 'Close' }).press('Enter')
  await eventually(async () => expect(await page.locator(':focus').count()).toBe(1))
})
