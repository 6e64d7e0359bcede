import { copyFileSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { PRACTICE_AGENT } from '../../dev/root'
import { eventually } from '../eventually'
import { gone } from '../processes'
import { createProject, openApp } from './app'
import { needsNoAgentElsewhere } from './installed-agents'

/** Each agent answers its first prompt, and gets stuck in the second. */
const SCRIPT: AgentScript = {
  on: {
    prompt: [[{ run: [{ say: 'All done.' }] }], [{ run: [{ say: 'Half' }, { wait: 'forever' }] }]],
  },
}

const agentPid = (page: Page) =>
  eventually(async () => {
    const runtimes = await page.evaluate(() => window.vellDesktop.session.listRuntimes())
    const shown = runtimes.find(({ active }) => active)
    expect(shown).toMatchObject({ status: 'running', pid: expect.any(Number) })
    return shown!.pid!
  })

function chatOf(page: Page) {
  const chat = page.getByRole('main')
  const composer = chat.getByRole('textbox')
  return {
    chat,
    composer,
    async say(text: string) {
      await composer.fill(text)
      await composer.press('Enter')
    },
    startError: chat.getByRole('alert').filter({ hasText: "Couldn't start Vell" }),
  }
}

test('an agent that dies, vanishes or loses its folder costs no word, and comes back', async (context) => {
  await needsNoAgentElsewhere(context)
  const { home, folder } = createProject({}, 'garden')
  const agent = join(home, 'agent.js')
  copyFileSync(join(inject('appDir'), PRACTICE_AGENT), agent)
  const { page } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false, vellExecutablePath: agent },
    env: scriptEnv(SCRIPT),
  })
  const { chat, composer, say, startError } = chatOf(page)
  const retry = startError.getByRole('button', { name: 'Retry' })
  const kill = async () => {
    process.kill(await agentPid(page), 'SIGKILL')
    await page.getByText(/^Vell .*stopped$/).waitFor()
  }

  await agentPid(page)
  await say('first')
  await chat.getByText('All done.').waitFor()
  await say('second')
  await chat.getByText('Half', { exact: true }).waitFor()
  await say('third')
  await kill()
  await chat.getByText('Error: Vell process exited').waitFor()
  await chat.getByText('Half', { exact: true }).waitFor()
  await chat.getByText(/Paused/).waitFor()

  renameSync(agent, `${agent}.away`)
  await chat.getByRole('button', { name: 'Send now' }).click()
  await startError.getByText(agent).waitFor()
  await chat.getByText('third').waitFor()
  renameSync(`${agent}.away`, agent)
  await retry.click()
  await agentPid(page)
  await chat.getByRole('button', { name: 'Send now' }).click()
  await eventually(async () => expect(await chat.getByText('All done.').count()).toBe(2))

  await kill()
  renameSync(folder, `${folder}.away`)
  await say('fourth')
  await startError.getByText(folder).waitFor()
  await eventually(() => expect(composer.inputValue()).resolves.toBe('fourth'))
  renameSync(`${folder}.away`, folder)
  await retry.click()
  await agentPid(page)
  await composer.press('Enter')
  await eventually(async () => expect(await chat.getByText('All done.').count()).toBe(3))
})

test('a kill in mid-turn and damaged files leave session, project and settings', {
  timeout: 120_000,
}, async () => {
  const { home, folder } = createProject({}, 'garden')
  // Its agents don't end with the application by themselves, nor does what they have started.
  const start = [{ child: 'own group' as const, stubborn: true }]
  const options = { home, env: scriptEnv({ ...SCRIPT, start, stubborn: true }) }
  const first = await openApp({
    ...options,
    folder,
    settings: { openToHomeOnLaunch: false },
    keepHome: true,
  })
  await agentPid(first.page)
  await first.page.evaluate(() => window.vellDesktop.settings.save({ theme: 'gruvbox' }))
  const before = chatOf(first.page)
  await before.say('first')
  await before.chat.getByText('All done.').waitFor()
  await before.say('second')
  await before.chat.getByText('Half', { exact: true }).waitFor()
  const started = first.processes()
  first.process.kill('SIGKILL')
  await Promise.all(started.map((pid) => gone(pid, 10_000)))
  await first.close()

  const damaged = readdirSync(first.dataDir).filter((name) => name.endsWith('.json'))
  expect(damaged).toEqual(expect.arrayContaining(['settings.json', 'workspaces.json']))
  for (const name of damaged) writeFileSync(join(first.dataDir, name), '{"half')
  const { page } = await openApp(options)
  const { chat, say } = chatOf(page)
  await chat.getByText('All done.').waitFor()
  await chat.getByText('second', { exact: true }).waitFor()
  expect(await page.evaluate(() => window.vellDesktop.settings.getAll())).toMatchObject({
    theme: 'gruvbox',
  })
  await agentPid(page)
  await say('third')
  await eventually(async () => expect(await chat.getByText('All done.').count()).toBe(2))
})

test('values of a wrong type or length cost neither the page, an answer nor the next prompt', async () => {
  const { home, folder } = createProject({}, 'garden')
  const odd = [null, 5, {}]
  const send = odd.map((toolName, index) => ({
    send: { type: 'tool_execution_start', toolCallId: `call-${index}`, toolName },
  }))
  const question = {
    type: 'extension_ui_request',
    id: 'long',
    method: 'select',
    title: 'Which of them? '.repeat(300),
    options: ['This one'],
  }
  const state = { sessionName: {}, model: { provider: {}, id: [] }, thinkingLevel: {} }
  const models = [...odd, { provider: {}, id: 5 }, { provider: 'p', id: 'sound', name: {} }]
  const { page } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv({
      on: {
        get_state: [{ reply: { data: state } }],
        get_available_models: [{ reply: { data: { models } } }],
        prompt: [
          [{ run: [...send, { say: 'One.' }] }],
          [{ run: [{ say: 'Two.' }, { send: question }] }],
        ],
      },
    }),
  })
  const { chat, say } = chatOf(page)
  await agentPid(page)
  await say('first')
  await chat.getByText('One.').waitFor()
  await chat.getByRole('button', { name: 'Select model' }).click()
  await page.getByRole('option', { name: 'sound' }).waitFor()
  await page.keyboard.press('Escape')
  await say('second')
  await chat.getByText('Two.').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'This one' }).click()
})
