/*
 * Tests the subagent code that needs no whole workspace: the checking of references, the inspect
 * request and its reply, the reading of session files and the tracking of running subagents.
 * Scripted agents play the other side and record the commands they get. The session file test uses
 * real files and a real link, so the limits on place and size are tried on the disk itself.
 */
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AgentScript } from '../../dev/agent/testing'
import { eventually } from '../../test/eventually'
import { scriptedAgents } from '../agent/testing'
import { getSessionsRoot } from '../sessions/session-roots'
import { fetchInspectTranscript, parseInspectReply } from './inspect'
import { RunningSubagents } from './running-subagents'
import { fetchSubagentTranscript, parseTranscriptRef } from './transcripts'

const agent = scriptedAgents()

/**
 * The request id 'other' never equals a random one, so unless fields replace it these lines answer
 * somebody else's request.
 */
const inspectLines = (fields: object) => [
  `VELL_SUBAGENT_INSPECT_JSON:${JSON.stringify({ kind: 'vell-subagents.inspect-reply', requestId: 'other', ...fields })}`,
]
const foreignReply = {
  send: {
    ...{ type: 'extension_ui_request', id: 'w', method: 'setWidget' },
    ...{ widgetKey: 'subagent-inspect', widgetLines: inspectLines({}) },
  },
}

// A malformed optional field spoils the whole reference: childId 3 isn't just dropped to leave a
// valid run 'r'.
test.each([
  { kind: 'qor' },
  { kind: 'vell-async', childId: 'c' },
  { kind: 'vell-async', asyncId: 'r', childId: 3 },
  { kind: 'vell-foreground', sessionFile: ' ' },
  { kind: 'other' },
  null,
])('%j is no reference', (ref) => {
  expect(parseTranscriptRef(ref)).toBeNull()
})

// The columns are the case's name, the run id, the agent's script, the expected code and the
// number of prompts the agent must get, which is 0 where the request is turned down before
// sending.
test.each<[string, string, AgentScript['on'], string, number]>([
  ['an id of two words', 'r --all', {}, 'unavailable', 0],
  [
    'an agent without the command',
    'r',
    { get_commands: [{ reply: { data: { commands: [] } } }] },
    'unavailable',
    0,
  ],
  ['a refused prompt', 'r', { prompt: [{ reply: { success: false } }] }, 'failed', 1],
  [
    'an unknown run, after an answer to somebody else',
    'r',
    { prompt: [foreignReply, { ordinary: true }] },
    'not-found',
    1,
  ],
  ['silence', 'r', { prompt: [foreignReply, { reply: {} }] }, 'timeout', 1],
])('inspecting with %s', async (_, asyncId, on, code, prompts) => {
  const { manager, start, commands } = agent({ on })
  await start()
  // Counted after the start, so the comparison at the end shows whether the request left a
  // listener behind.
  const listeners = manager.listenerCount('event')
  // Only silence should run into the timeout, so it gets 50 ms; with 30 seconds a slow answer in
  // the other cases isn't mistaken for one.
  const patience = code === 'timeout' ? 50 : 30_000
  expect(await fetchInspectTranscript(manager, { asyncId }, patience)).toEqual({
    kind: 'error',
    code,
  })
  await eventually(() =>
    expect(commands().filter(({ type }) => type === 'prompt')).toHaveLength(prompts),
  )
  expect([manager.listenerCount('event'), manager.owesAnswer]).toEqual([listeners, false])
})

test('of an inspect reply only what is well-formed is kept', () => {
  const messages = [
    { kind: 'text', text: '' },
    { kind: 'toolResult', role: 'tool', name: 'grep', text: 'no', isError: true },
    { kind: 'image', text: 'x' },
    { kind: 'text', text: 3 },
    null,
  ]
  // The empty text stays and gets the role 'assistant', the grep result passes unchanged, and the
  // image, the number and null are dropped. Strict equality also shows that the unknown status
  // leaves no key behind.
  expect(parseInspectReply(inspectLines({ messages, status: 'odd' }))?.result).toStrictEqual({
    kind: 'lines',
    lines: [{ role: 'assistant', kind: 'text', text: '' }, messages[1]],
  })
  const refusal = parseInspectReply(inspectLines({ error: { code: 'foreign_session' } }))
  expect(refusal?.result).toEqual({ kind: 'error', code: 'unavailable' })
})

test('a session file is read only inside the session folders, wherever a link leads, and up to 8 MiB', async () => {
  const root = getSessionsRoot()
  mkdirSync(root, { recursive: true })
  // The message's own id is empty, so the 'e1' expected below must come from the entry around it.
  const line = JSON.stringify({ type: 'message', id: 'e1', message: { role: 'user', id: '' } })
  const [inside, outside] = [join(root, 'a.jsonl'), join(homedir(), 'secret.jsonl')]
  // The broken first line shows that one damaged line doesn't cost the rest of the file.
  for (const file of [inside, outside]) writeFileSync(file, `{broken\n${line}\n`)
  // The link lies inside the session folder but leads out of it, so judging by its own path would
  // let it through.
  symlinkSync(outside, join(root, 'link.jsonl'))
  const { manager } = agent()
  const read = (sessionFile: string) =>
    fetchSubagentTranscript(manager, { kind: 'vell-foreground', sessionFile }, 0)

  expect(await read(inside)).toMatchObject({ messages: [{ role: 'user', id: 'e1' }], reset: true })
  // This lengthens the file to 9 MiB, past the limit, so the path that was readable a moment ago
  // is now refused.
  truncateSync(inside, 9 * 1024 * 1024)
  for (const file of [inside, outside, join(root, 'link.jsonl'), join(root, 'missing.jsonl')]) {
    expect(await read(file)).toEqual({ kind: 'error', code: 'unavailable' })
  }
})

test('subagents that an agent reports itself count until each has ended', () => {
  const running = new RunningSubagents()
  const lifecycle = (id: string, status: string) => ({
    type: 'subagent_lifecycle',
    payload: { id, status },
  })
  const progress = (id: string) => ({ type: 'subagent_progress', payload: { progress: { id } } })
  // Step by step: a starts; b, never announced, counts by its progress; a ends while b still runs;
  // b ends and nobody is left; late progress of a doesn't bring it back.
  const events = [
    lifecycle('a', 'started'),
    progress('b'),
    lifecycle('a', 'completed'),
    lifecycle('b', 'aborted'),
    progress('a'),
  ]
  const counted = events.map((event) => {
    running.observe(event)
    return running.any
  })
  expect(counted).toEqual([true, true, true, false, false])
})
