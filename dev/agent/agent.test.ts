import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gone, isAlive } from '../../test/processes'
import { type Frame, talkTo } from './client'
import { type AgentScript, qorAgent, readLog, scriptEnv, vellAgent } from './testing'

let root: string
let logFile: string
const children: ChildProcess[] = []

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'practice-agent-'))
  logFile = join(root, 'log')
})

afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL')
  for (const entry of readLog(logFile)) {
    if (entry.event === 'child' && isAlive(entry.child as number)) {
      process.kill(entry.child as number, 'SIGKILL')
    }
  }
  rmSync(root, { recursive: true, force: true })
})

/** Starts the agent and speaks its protocol. */
async function start(options: { script?: AgentScript; args?: string[]; qor?: boolean } = {}) {
  const agentArgs = ['--mode', 'rpc', '--model', 'swift', ...(options.args ?? [])]
  const [file, args] = options.qor
    ? [await qorAgent(join(root, 'bin')), agentArgs]
    : [process.execPath, [await vellAgent(), ...agentArgs]]
  const child = spawn(file, args, {
    cwd: root,
    env: { ...process.env, HOME: root, ...scriptEnv(options.script ?? {}, logFile) },
  })
  children.push(child)
  return talkTo(child)
}

test('a conversation is streamed, remembered and written to the project folder', async () => {
  const agent = await start()
  expect(await agent.command('prompt', { message: 'hello' })).toMatchObject({ success: true })
  await agent.until((frame) => frame.type === 'agent_end')

  const deltas = agent.frames.flatMap((frame) => frame.assistantMessageEvent ?? [])
  const text = deltas.map((event) => (event.type === 'text_delta' ? event.delta : '')).join('')
  const answer = agent.frames.findLast((frame) => frame.type === 'message_end')?.message
  expect(text).toBe(answer.content.map((block: Frame) => block.text ?? '').join(''))

  const { data } = await agent.command('get_state')
  expect(data).toMatchObject({ isStreaming: false, messageCount: 2 })
  const folder = join(root, '.vell/agent/sessions', `--${root.slice(1).replaceAll('/', '-')}--`)
  expect(readdirSync(folder).map((name) => join(folder, name))).toEqual([data.sessionFile])
  const lines = readFileSync(data.sessionFile, 'utf8').trimEnd().split('\n')
  expect(lines.map((line) => JSON.parse(line).type)).toEqual(['session', 'message', 'message'])

  const next = await start({ args: ['--continue'] })
  expect((await next.command('get_messages')).data.messages).toHaveLength(2)
})

test('a script decides about prompts, one after the other', async () => {
  const agent = await start({
    script: {
      on: {
        prompt: [
          [{ reply: { success: false, error: 'no credit' } }],
          [{ run: [{ call: { name: 'read', outcome: { text: 'content' } } }, { fail: 'broken' }] }],
        ],
      },
    },
  })
  const refused = await agent.command('prompt', { message: 'a' })
  expect(refused).toMatchObject({ success: false, error: 'no credit' })
  await agent.command('prompt', { message: 'b' })
  await agent.until((frame) => frame.type === 'agent_end')
  expect(agent.frames.find((frame) => frame.type === 'tool_execution_end')?.result.content).toEqual(
    [{ type: 'text', text: 'content' }],
  )
  const last = agent.frames.findLast((frame) => frame.type === 'message_end')
  expect(last?.message).toMatchObject({ stopReason: 'error', errorMessage: 'broken' })
})

test('an abort ends a run that would never end', async () => {
  const script: AgentScript = { on: { prompt: [{ run: [{ say: 'so' }, { wait: 'forever' }] }] } }
  const agent = await start({ script })
  await agent.command('prompt', { message: 'a' })
  await agent.until((frame) => frame.assistantMessageEvent?.type === 'text_end')
  await agent.command('abort')
  const last = agent.frames.findLast((frame) => frame.type === 'message_end')
  expect(last?.message).toMatchObject({ stopReason: 'aborted', content: [{ text: 'so' }] })
})

test('it crashes at its first start only, when told so', async () => {
  const script: AgentScript = { start: [[{ stderr: 'boom' }, { exit: 3 }]] }
  expect(await (await start({ script })).ended).toBe(3)
  expect(await (await start({ script })).command('get_state')).toMatchObject({ success: true })
})

test('a stubborn agent outlives SIGTERM, and so does its child', async () => {
  const script: AgentScript = {
    stubborn: true,
    start: [{ child: 'own group', stubborn: true }],
  }
  const agent = await start({ script })
  await agent.command('get_state')
  agent.child.stdin?.end()
  agent.child.kill('SIGTERM')
  await expect.poll(() => readLog(logFile).at(-1)?.event).toBe('signal')
  const grandchild = readLog(logFile).find((entry) => entry.event === 'child')?.child as number
  expect([isAlive(agent.child.pid as number), isAlive(grandchild)]).toEqual([true, true])
  agent.child.kill('SIGKILL')
  await gone(agent.child.pid as number)
  expect(isAlive(grandchild)).toBe(true)
})

test('the other engine says that it is ready and reports every outcome', async () => {
  const agent = await start({ qor: true })
  const ready = await agent.until((frame) => frame.type === 'ready')
  expect(ready.supportedProtocolVersions).toContain(2)
  await agent.command('prompt', { message: 'hello' })
  await agent.until((frame) => frame.type === 'prompt_result')
  expect((await agent.command('get_state')).data.sessionFile).toContain('/.qor/agent/sessions/-')
})

test('dialogs come one after the other and give their answers back', async () => {
  const agent = await start()
  await agent.command('prompt', { message: 'dialogs' })
  const answers = {
    select: { value: 'Blue' },
    confirm: { confirmed: true },
    input: { value: '' },
    editor: { value: 'x' },
  }
  for (const [method, answer] of Object.entries(answers)) {
    const { id } = await agent.until((frame) => frame.method === method)
    agent.tell({ type: 'extension_ui_response', id, ...answer })
  }
  await agent.until((frame) => frame.type === 'agent_end')
  const answer = agent.frames.findLast((frame) => frame.type === 'message_end')
  const told = JSON.parse(answer?.message.content.at(-1).text.replaceAll(/```(json)?/g, ''))
  expect(told).toEqual({ select: 'Blue', confirm: true, editor: 'x' })
})
