import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, qorAgent, readCommands, readLog } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { openApp } from './app'
import { storeSession } from './session-files'

async function openChat(
  script: (gate: (name: string) => { file: string }, home: string) => AgentScript,
  engine: 'vell' | 'qor' = 'vell',
) {
  const home = createHome()
  const log = join(home, 'agent.log')
  const gate = (name: string) => ({ file: join(home, name) })
  // An environment has no room for long texts.
  const scriptFile = join(home, 'script.json')
  writeFileSync(scriptFile, JSON.stringify(script(gate, home)))
  const app = await openApp({
    home,
    folder: home,
    settings: {
      openToHomeOnLaunch: false,
      ...(engine === 'qor' && {
        vellEngine: engine,
        vellExecutablePath: await qorAgent(join(home, 'bin')),
      }),
    },
    env: { VELL_AGENT_SCRIPT: scriptFile, VELL_AGENT_LOG: log },
  })
  const { page } = app
  const main = page.getByRole('main')
  await page.getByText(/running \(PID/).waitFor()
  return {
    page,
    main,
    home,
    log,
    open: (name: string) => writeFileSync(gate(name).file, ''),
    say: async (text: string) => {
      await main.getByRole('textbox').fill(text)
      await main.getByRole('textbox').press('Enter')
    },
    /** The prompts that reached an agent. */
    told: () => readCommands(log, 'prompt').map(({ message }) => message),
    /** Passes once these texts stand in the chat in this order. */
    reads: (...texts: string[]) =>
      eventually(async () => {
        const shown = (await page.locator('.chat-row, .chat-live').allInnerTexts()).join('\n')
        const places = texts.map((text) => shown.indexOf(text))
        expect(places, shown).not.toContain(-1)
        expect(places, shown).toEqual(places.toSorted((a, b) => a - b))
      }),
  }
}

const tool = (name: string) => ({ name, arguments: { path: 'a.ts' }, outcome: { text: 'done' } })

test('a turn streams, runs its tools and makes way for one queued prompt; a failure holds the rest', async () => {
  const { page, say, open, told, reads } = await openChat((gate) => ({
    on: {
      prompt: [
        [
          {
            run: [
              { say: 'I look first.' },
              { wait: gate('tools') },
              { call: [tool('read'), tool('grep')] },
              { say: 'All seen.' },
              { wait: gate('end') },
            ],
          },
        ],
        [{ run: [{ say: 'Second answer.' }, { wait: gate('second') }] }],
        [{ run: [{ fail: 'no credit' }] }],
      ],
    },
  }))
  await say('one')
  await reads('one', 'I look first.')
  const queue = page.getByRole('region', { name: 'Queued messages' })
  for (const text of ['two', 'three', 'four']) {
    await say(text)
    await queue.getByText(text).waitFor()
  }
  open('tools')
  await reads('one', 'I look first.', 'a.ts', 'All seen.')
  expect(told()).toEqual(['one'])

  open('end')
  await reads('I look first.', 'All seen.', 'two', 'Second answer.')
  await queue.getByText('two').waitFor({ state: 'detached' })
  expect(told()).toEqual(['one', 'two'])
  expect(await queue.getByRole('listitem').count()).toBe(2)

  open('second')
  await reads('Second answer.', 'three', 'Error: no credit')
  await queue.getByText(/Paused/).waitFor()
  await queue.getByText('four').waitFor()
  expect(told()).toEqual(['one', 'two', 'three'])

  await page.reload()
  await reads('Second answer.', 'three', 'Error: no credit')
})

test('with an agent that reports on every prompt, queued ones still leave one at a time', async () => {
  const { page, say, open, told, reads } = await openChat(
    (gate) => ({
      on: {
        prompt: ['one', 'two', 'three'].map((name) => [
          { run: [{ say: `Answer ${name}.` }, { wait: gate(name) }] },
        ]),
      },
    }),
    'qor',
  )
  await say('first')
  await reads('first', 'Answer one.')
  const queue = page.getByRole('region', { name: 'Queued messages' })
  for (const text of ['second', 'third']) {
    await say(text)
    await queue.getByText(text).waitFor()
  }
  open('one')
  await reads('second', 'Answer two.')
  expect(told()).toEqual(['first', 'second'])
  await queue.getByText('third').waitFor()
  open('two')
  await reads('first', 'Answer one.', 'second', 'Answer two.', 'third', 'Answer three.')
  await page.getByRole('button', { name: 'Stop generating' }).waitFor()
})

test('a refused prompt says why; a killed agent leaves what it said and what happened', async () => {
  const { page, say, told, reads } = await openChat(() => ({
    on: {
      prompt: [
        [{ reply: { success: false, error: 'an update is running' } }],
        [{ run: [{ say: 'Half of the' }, { wait: 'forever' }] }],
      ],
    },
  }))
  await say('too early')
  await reads('too early', 'Error: an update is running')
  await page.getByRole('button', { name: 'Send message' }).waitFor()

  await say('again')
  await reads('again', 'Half of the')
  await page.keyboard.type('unread')
  await page.keyboard.press('ControlOrMeta+Enter')
  await reads('again', 'unread', 'Half of the')
  const { pid } = await page.evaluate(() => window.vellDesktop.vell.getStatus())
  process.kill(pid!, 'SIGKILL')
  await page.getByRole('button', { name: 'Stop generating' }).waitFor({ state: 'detached' })
  await reads('again', 'Half of the', 'Error: Vell process exited')

  const field = page.locator('.composer-text')
  await eventually(async () => expect(await field.inputValue()).toBe('unread'))
  await field.fill('')
  await say('go on')
  await reads('Half of the', 'Error: Vell process exited', 'go on')
  await eventually(() => expect(told()).toEqual(['too early', 'again', 'go on']))
  expect(await page.locator('.session-tabs .tab').count()).toBe(1)
})

const setTrust = (page: Page, isTrusted: boolean) =>
  page.evaluate((is) => window.vellDesktop.permissionRules.setWorkspaceTrust(is), isTrusted)

test.each([
  ['trust is taken back', (page: Page) => setTrust(page, false)],
  [
    'its agent dies',
    async (page: Page) => {
      const tabs = await page.evaluate(() => window.vellDesktop.session.listRuntimes())
      process.kill(tabs.find(({ activity }) => activity === 'working')!.pid!, 'SIGKILL')
    },
  ],
])(
  'when %s in mid-turn, what waited for its end waits for the user, also behind another session',
  async (_why, cutTurn) => {
    const { page, say, told, home, open } = await openChat((gate) => {
      writeFileSync(gate('start').file, '')
      return {
        on: {
          probe: [{ wait: gate('start') }, { ordinary: true }],
          prompt: [[{ run: [{ say: 'Half of the' }, { wait: 'forever' }] }]],
        },
      }
    })
    const queue = page.getByRole('region', { name: 'Queued messages' })
    const answer = page.locator('.chat-live').getByText('Half of the')
    await setTrust(page, true)
    await say('fix')
    await answer.waitFor()
    await say('ship')
    await queue.getByText('Sends when the agent finishes').waitFor()
    await cutTurn(page)
    await queue.getByText(/Paused/).waitFor()

    await setTrust(page, true)
    rmSync(join(home, 'start'))
    const restarted = page.evaluate(() => window.vellDesktop.vell.restart())
    await page.getByText('Vell starting').waitFor()
    await queue.getByRole('button', { name: 'Send now' }).click()
    await say('announce')
    await queue.getByText('announce').waitFor()
    open('start')
    await restarted
    await answer.waitFor()
    await queue.getByText('Sends when the agent finishes').waitFor()
    await page.getByRole('button', { name: 'New session in this project' }).click()
    await queue.waitFor({ state: 'detached' })
    await cutTurn(page)
    const tabs = page.getByRole('navigation', { name: 'Sessions' }).locator('.tab')
    await tabs.filter({ hasText: 'fix' }).click()
    await queue.getByText(/Paused/).waitFor()
    expect(told()).toEqual(['fix', 'ship'])
  },
)

test('a turn goes on behind another session; of three quick clicks the last counts; a reload loses nothing', async () => {
  const stored = ['oak', 'elm', 'ash']
  const { page, main, say, open, told, reads, log } = await openChat((gate, home) => {
    for (const [minutes, name] of stored.entries()) {
      const messages = ['user', 'assistant'].map((role) => ({ role, text: `${role} of ${name}` }))
      const time = new Date(Date.now() - (minutes + 60) * 60_000)
      storeSession(home, { name, cwd: home, time, messages: messages as never })
    }
    return {
      on: { prompt: [[{ run: [{ say: 'One.' }, { wait: gate('end') }, { say: ' Two.' }] }]] },
    }
  })
  const tabs = page.getByRole('navigation', { name: 'Sessions' }).locator('.tab')
  const starts = () =>
    readLog(log)
      .filter((entry) => 'args' in entry)
      .map(({ args }) => String(args))
  await page
    .getByRole('button', { name: /^New session/ })
    .first()
    .click()
  await page.getByText('Pick a project and describe what you want done.').waitFor()
  await say('count')
  await reads('count', 'One.')

  const rows = page.getByRole('complementary')
  await rows.getByRole('button', { name: /^user of oak/ }).click()
  await reads('user of oak', 'assistant of oak')
  await tabs.filter({ hasText: 'count' }).click()
  await reads('count', 'One.')
  open('end')
  await reads('count', 'One. Two.')

  const before = starts().length
  await page.evaluate(
    (names) => {
      const buttons = [...document.querySelectorAll<HTMLElement>('aside button')]
      for (const name of names) buttons.find((row) => row.textContent.startsWith(name))!.click()
    },
    ['user of oak', 'user of elm', 'user of ash'],
  )
  await reads('user of ash', 'assistant of ash')
  expect(starts().slice(before)).toEqual([expect.stringContaining('ash')])

  const order = await tabs.allInnerTexts()
  await tabs.filter({ hasText: 'oak' }).click()
  await reads('assistant of oak')
  await page.reload()
  await main.getByRole('textbox').fill('go on')
  await main.getByRole('textbox').press('Enter')
  await eventually(() => expect(told().at(-1)).toBe('go on'))
  await reads('assistant of oak', 'go on')
  expect(await tabs.allInnerTexts()).toEqual(order)
})

test('a reload goes on counting the turn from its start', async () => {
  const { page, say } = await openChat(() => ({
    on: { prompt: [[{ run: [{ say: 'Working.' }, { wait: 'forever' }] }]] },
  }))
  const time = page.getByText(/^Working · /)
  const seconds = async () => Number(/[\d.]+/.exec(await time.innerText())?.[0])
  await say('go')
  await eventually(async () => expect(await seconds()).toBeGreaterThanOrEqual(4))
  await page.reload()
  expect(await seconds()).toBeGreaterThanOrEqual(4)
})

test('outputs of megabytes arrive whole, also where one goes on from another', async () => {
  // Characters of two halves at changing places, so that some lie where the text is cut.
  const log = 'a line 😀😀😀\n'.repeat(80_000)
  const outputs = { first: log, longer: `${log}and more 😀`, other: `Other: ${log}` }
  const call = Object.entries(outputs).map(([command, text]) => ({
    name: 'bash',
    arguments: { command },
    outcome: { text },
  }))
  const { page, say, reads } = await openChat(() => ({
    on: { prompt: [[{ run: [{ call }, { say: 'That was all.' }] }]] },
  }))
  await say('Show me the logs')
  await reads('Show me the logs', 'Ran 3 commands', 'That was all.')
  await page.locator('.chat-group .copy-button').click()
  const expected = [...Object.keys(outputs), ...Object.values(outputs)].join('\n\n')
  await eventually(async () => {
    const isWhole = await page.evaluate(
      async (text) => (await navigator.clipboard.readText()) === text,
      expected,
    )
    expect(isWhole).toBe(true)
  })
})

test('nowhere does a pasted line of a megabyte have to be wrapped as a whole', async () => {
  const { page, main, told } = await openChat(() => ({}))
  const line = 'some words '.repeat(100_000).trim()
  const composer = main.getByRole('textbox')
  await composer.focus()
  await page.evaluate((text) => navigator.clipboard.writeText(text), line)
  await page.keyboard.press('ControlOrMeta+v')
  const wrap = () => composer.evaluate((field: HTMLTextAreaElement) => field.wrap)
  expect(await wrap()).toBe('off')
  await page.keyboard.press('Enter')
  await eventually(() => expect(told()).toEqual([line]))
  expect(await wrap()).toBe('soft')
  await main.locator('.chat-user-part').first().waitFor()
  const lengths = await main
    .locator('.chat-user-part')
    .evaluateAll((parts) => parts.map(({ textContent }) => textContent.length))
  expect(Math.max(...lengths)).toBeLessThan(10_000)

  await main.locator('.chat-user-text').evaluate((text) => getSelection()?.selectAllChildren(text))
  expect(await page.evaluate((sent) => getSelection()?.toString() === sent, line)).toBe(true)
})

test('a question asked out of sight counts, is answered in time, and goes with its agent', async () => {
  const ask = (question: string, timing = {}) => ({
    call: {
      name: 'ask_user',
      arguments: { question, options: [{ label: 'Red' }, { label: 'Blue' }], ...timing },
    },
  })
  const { page, main, say, open, reads } = await openChat((gate) => ({
    on: {
      prompt: [
        [
          {
            run: [
              { wait: gate('away') },
              ask('Which colour?', { recommended: 'Blue', timeoutSeconds: 5 }),
              { say: 'Thank you.' },
            ],
          },
        ],
        [{ run: [ask('Which one now?'), { say: 'Never said.' }] }],
      ],
    },
  }))
  const waiting = () =>
    page.evaluate(async () => ({
      counts: Object.values(await window.vellDesktop.ui.getPendingPrompts()),
      activities: (await window.vellDesktop.session.listRuntimes()).map(({ activity }) => activity),
    }))
  await say('paint')
  await reads('paint')
  await page.keyboard.press('ControlOrMeta+n')
  await main.getByText('Your technical director').waitFor()
  open('away')
  await eventually(async () =>
    expect(await waiting()).toEqual({ counts: [1], activities: ['needs-approval', null] }),
  )
  await eventually(async () =>
    expect(await waiting()).toEqual({ counts: [], activities: ['completed', null] }),
  )
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('paint').click()
  await reads('paint', 'Thank you.')

  await say('again')
  const card = main.getByRole('region', { name: 'Decision needed' })
  await card.getByText('Which one now?').waitFor()
  await card.getByRole('button', { name: /^Other/ }).click()
  await page.keyboard.type('Neither, rather')
  await page.keyboard.press('ControlOrMeta+n')
  await main.getByText('Your technical director').waitFor()
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('paint').click()
  await card.getByRole('textbox').press('End')
  await page.keyboard.type(' green')
  const { pid } = await page.evaluate(() => window.vellDesktop.vell.getStatus())
  process.kill(pid!, 'SIGKILL')
  await card.waitFor({ state: 'detached' })
  await eventually(async () =>
    expect(await page.locator('.composer-text').inputValue()).toBe('Neither, rather green'),
  )
})
