/*
 * Starts the agent as a child process and checks, through its answers, its frames and the files it
 * leaves, how it keeps, forks and compacts sessions, queues messages and ends its shell commands.
 * Each test gets a new temporary folder and an agent in rpc mode running inside it; afterwards the
 * child is killed and the folder removed. The helpers use the shared root and agent variables, so
 * a test that puts another child into agent has it used and killed in the same way.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readSessionMetadata } from '../../main/sessions/session-metadata'
import { gone } from '../../test/processes'
import { talkTo } from './client'
import { vellAgent } from './testing'

let root: string
let agent: ReturnType<typeof talkTo>

async function start(...args: string[]) {
  const all = [await vellAgent(), '--mode', 'rpc', '--model', 'swift', ...args]
  // HOME moves into the temporary folder, because agentHome builds its default path from it.
  const env = { ...process.env, HOME: root }
  return talkTo(spawn(process.execPath, all, { cwd: root, env }))
}

/** Sends a prompt and waits until the agent has done with it. */
async function say(message: string) {
  // Ends are counted rather than searched for, since frames still holds those of earlier prompts.
  // The count is taken before sending, so a quick run cannot be missed: for a second prompt it is
  // 1, and the wait lasts until it is 2.
  const runs = () => agent.frames.filter((frame) => frame.type === 'agent_end').length
  const before = runs()
  await agent.command('prompt', { message })
  await agent.until(() => runs() > before)
}

const state = async () => (await agent.command('get_state')).data

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'agent-session-'))
  agent = await start()
})

afterEach(() => {
  // For a child that has already exited, kill returns false and does not throw, so tests that end
  // the agent themselves need no special case.
  agent.child.kill('SIGKILL')
  rmSync(root, { recursive: true, force: true })
})

test('an empty conversation leaves no file', async () => {
  const { sessionFile } = await state()
  // Session.add writes a new file only for a message or a session_info entry, so a changed level
  // alone must not create one.
  await agent.command('set_thinking_level', { level: 'high' })
  agent.child.stdin.end()
  expect(await agent.ended).toBe(0)
  expect(existsSync(sessionFile)).toBe(false)
})

test('a session keeps its name, model and thinking level', async () => {
  await say('help')
  await agent.command('set_session_name', { name: ' Mine ' })
  await agent.command('set_model', { provider: 'practice', modelId: 'slow' })
  await agent.command('set_thinking_level', { level: 'high' })
  const { sessionFile, sessionId } = await state()
  // SIGKILL leaves no time for saving, so all that is expected below must already be in the file.
  agent.child.kill('SIGKILL')
  // Some editors leave such a mark.
  writeFileSync(sessionFile, `\ufeff${readFileSync(sessionFile, 'utf8')}`)

  // Started without the --model swift that start would pass, so the stored model is not
  // overridden. The mark before the header goes away in parseEntries, as trim counts U+FEFF as
  // white space; otherwise the header line would not parse.
  agent = talkTo(
    spawn(process.execPath, [await vellAgent(), '--mode', 'rpc', '--session', sessionFile], {
      cwd: root,
    }),
  )
  expect(await state()).toMatchObject({
    sessionId,
    sessionName: 'Mine',
    model: { id: 'slow' },
    thinkingLevel: 'high',
    messageCount: 2,
  })
  expect(await readSessionMetadata(sessionFile)).toMatchObject({
    name: 'Mine',
    preview: 'help',
    contentState: 'non-empty',
  })
})

test('a fork ends before the message it was made at, and knows where it comes from', async () => {
  await say('first')
  await say('second')
  const parent = (await state()).sessionFile
  const { messages } = (await agent.command('get_fork_messages')).data
  expect(messages.map((point: { text: string }) => point.text)).toEqual(['first', 'second'])

  // The branch holds first, its answer, second and its answer. A fork at second keeps the two
  // messages before it.
  await agent.command('fork', { entryId: messages[1].entryId })
  const fork = await state()
  expect(fork).toMatchObject({ messageCount: 2 })
  const header = JSON.parse(readFileSync(fork.sessionFile, 'utf8').split('\n')[0] as string)
  expect(header).toMatchObject({ type: 'session', parentSession: parent })

  // A clone leaves nothing out, so the count stays at 2.
  await agent.command('clone')
  expect(await state()).toMatchObject({ messageCount: 2 })
  expect((await agent.command('fork', { entryId: 'none' })).success).toBe(false)
})

test('a compacted conversation goes on with a summary and the last prompt', async () => {
  // A conversation without messages has nothing to compact, and the command reports failure.
  expect((await agent.command('compact')).success).toBe(false)
  await say('first')
  await say('second')
  expect((await agent.command('compact')).data.summary).toContain('first')
  const { messages } = (await agent.command('get_messages')).data
  expect(messages.map((message: { role: string }) => message.role)).toEqual([
    'compactionSummary',
    'user',
    'assistant',
  ])
  // The statistics still count both prompts and both answers, although only three messages are
  // remembered after compacting.
  const stats = (await agent.command('get_session_stats')).data
  expect(stats).toMatchObject({ userMessages: 2, totalMessages: 4 })
})

test('what comes in the middle of a run waits for its turn', async () => {
  // The loop keeps the run busy until the file go appears, so the commands below surely arrive in
  // the middle of it.
  const work = 'run until [ -e go ]; do sleep 0.02; done'
  await agent.command('prompt', { message: work })
  expect((await agent.command('prompt', { message: 'help' })).success).toBe(false)
  await agent.command('follow_up', { message: 'later' })
  // Sent after the follow-up but heard before it: steering cuts in, a follow-up waits for the work
  // to be done.
  await agent.command('steer', { message: 'now' })
  writeFileSync(join(root, 'go'), '')
  await agent.until((frame) => frame.type === 'agent_end')
  const heard = agent.frames.filter(
    ({ type, message }) => type === 'message_start' && message.role === 'user',
  )
  expect(heard.map(({ message }) => message.content[0].text)).toEqual([work, 'now', 'later'])
})

test('a shell command answers with its output, also when it is stopped', async () => {
  expect((await agent.command('bash', { command: 'echo hi' })).data).toMatchObject({
    output: 'hi\n',
    exitCode: 0,
  })
  // Not awaited yet, because the answer comes only when the command ends, which here takes the
  // abort.
  const stopped = agent.command('bash', { command: 'echo begun; sleep 600' })
  await agent.command('abort_bash')
  expect((await stopped).data).toMatchObject({ cancelled: true })
})

test('an agent told to end takes its commands with it', async () => {
  // The shell writes its own process id to the file. No answer is awaited, as the sleep outlasts
  // the test.
  void agent.command('bash', { command: 'echo $$ > pid; sleep 600' })
  await agent.command('prompt', { message: 'run echo $$ > pid2; sleep 600' })
  const pid = (name: string) => Number(readFileSync(join(root, name), 'utf8'))
  // The file can exist before the id is in it. Its empty text reads as 0, so the poll goes on
  // until the number is positive.
  await expect.poll(() => existsSync(join(root, 'pid')) && pid('pid')).toBeGreaterThan(0)
  await expect.poll(() => existsSync(join(root, 'pid2')) && pid('pid2')).toBeGreaterThan(0)
  agent.child.kill('SIGTERM')
  await agent.ended
  await gone(pid('pid'))
  await gone(pid('pid2'))
})

test('one question at the command line gets one answer', async () => {
  const args = ['-p', '--mode', 'json', '--no-session', '--no-tools', '--model', 'swift']
  const once = talkTo(spawn(process.execPath, [await vellAgent(), ...args], { cwd: root }))
  // Neither diff has a new file or deleted file line, so the verb is Update, and the folder src is
  // dropped from both names.
  const files = ['a.ts', 'b.ts'].map((name) => `diff --git a/src/${name} b/src/${name}\n+x`)
  once.child.stdin.end(`Write one English Git commit subject\n\n${files.join('\n')}`)
  expect(await once.ended).toBe(0)
  const { message } = await once.until((frame) => frame.type === 'turn_end')
  expect(message).toMatchObject({
    stopReason: 'stop',
    content: [{ type: 'text', text: 'Update a.ts and b.ts' }],
  })
})
