import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AskUserRequest } from '../../../shared/types/agent'
import { eventually } from '../../../test/eventually'
import { AskUserChannel } from './agent-questions'

let dir: string
let pushed: string[][]
let channel: AskUserChannel

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'questions-'))
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', dir)
  pushed = []
  channel = new AskUserChannel(dir, {
    onChange: (requests: AskUserRequest[]) => pushed.push(requests.map(({ id }) => id)),
  })
})
afterEach(() => {
  channel.stop()
  vi.unstubAllEnvs()
  rmSync(dir, { recursive: true, force: true })
})

const file = (name: string) => join(dir, name)
function ask(id: string, fields: object = {}): void {
  const options = [{ label: 'Yes' }, { label: 'No' }]
  const question = { id, question: 'Go?', options, createdAt: new Date().toISOString(), ...fields }
  writeFileSync(file(`${id}.request.json`), JSON.stringify(question))
}

test('a question is found, answered once, and its answer stays for the agent', async () => {
  channel.start()
  ask('q')
  await eventually(() => expect(pushed).toEqual([['q']]))
  await expect(channel.answer('q', ['Maybe'], null)).rejects.toThrow('invalid-selection')
  await channel.answer('q', ['No'], null)
  expect(pushed).toEqual([['q'], []])
  expect(readFileSync(file('q.response.json'), 'utf8')).toBe(
    '{\n  "selected": [\n    "No"\n  ],\n  "other": null\n}\n',
  )
  await expect(channel.answer('q', ['No'], null)).rejects.toThrow(
    'that question is no longer waiting',
  )
  // A later scan leaves the pair to the agent; once the question is gone, the answer goes too.
  ask('later')
  await eventually(() => expect(pushed.at(-1)).toEqual(['later']))
  expect(existsSync(file('q.response.json'))).toBe(true)
  rmSync(file('q.request.json'))
  await eventually(() => expect(existsSync(file('q.response.json'))).toBe(false))
})

test('the oldest comes first; bad, foreign and stale files go, answered ones stay', async () => {
  const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()
  ask('new', { createdAt: ago(1) })
  ask('old', { createdAt: ago(10) })
  ask('stale', { createdAt: ago(12) })
  ask('answered')
  writeFileSync(file('answered.response.json'), '{}')
  writeFileSync(file('broken.request.json'), '{')
  ask('renamed', { id: '../elsewhere' })
  channel.start()
  expect(pushed).toEqual([['old', 'new']])
  await eventually(() =>
    expect(
      readdirSync(dir)
        .filter((name) => name.includes('.re'))
        .sort(),
    ).toEqual([
      'answered.request.json',
      'answered.response.json',
      'new.request.json',
      'old.request.json',
    ]),
  )
})

test('a dismissal takes the question away, and so does an agent that was stopped', async () => {
  ask('a')
  ask('b')
  channel.start()
  await channel.dismiss('a')
  await channel.dismiss('unknown')
  expect(existsSync(file('a.request.json'))).toBe(false)
  expect(pushed.slice(1)).toEqual([['b']])
  rmSync(file('b.request.json'))
  await eventually(() => expect(channel.list()).toEqual([]))
  expect(pushed.at(-1)).toEqual([])
})
