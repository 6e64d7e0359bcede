import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ActivityStatsStore } from './activity-stats'

const root = mkdtempSync(join(tmpdir(), 'activity-'))
const savedZone = process.env.TZ
let dir: string
let store: ActivityStatsStore
const open = () =>
  new ActivityStatsStore({
    sessionRoots: [join(dir, 'vell'), join(dir, 'qor')],
    storePath: join(dir, 'stats.json'),
    modelsPath: join(dir, 'models.yml'),
  })
const NOW = new Date('2026-03-30T12:00:00Z')

beforeEach(() => {
  process.env.TZ = 'Europe/Berlin'
  dir = mkdtempSync(join(root, 't-'))
  mkdirSync(join(dir, 'vell/project/deep'), { recursive: true })
  store = open()
})
afterAll(() => {
  if (savedZone === undefined) delete process.env.TZ
  else process.env.TZ = savedZone
  rmSync(root, { recursive: true })
})

const says = (timestamp: unknown, message: object = { role: 'user' }) => ({
  type: 'message',
  timestamp,
  message,
})
const answers = (timestamp: string, model: string, usage: object) =>
  says(timestamp, { role: 'assistant', model, usage })

let clock = 1_700_000_000
/** Each writing has a time of its own. */
function session(name: string, ...records: (object | string)[]): string {
  const path = join(dir, 'vell', name)
  const lines = records.map((record) =>
    typeof record === 'string' ? record : JSON.stringify(record),
  )
  writeFileSync(path, lines.join('\n'))
  utimesSync(path, ++clock, clock)
  return path
}

test('messages, hours and tokens count on their local day', async () => {
  writeFileSync(
    join(dir, 'models.yml'),
    'providers:\n  a: {models: [{id: constructor, name: Old}]}\n  b: {models: [{id: constructor, name: New}]}',
  )
  session(
    'project/deep/a.jsonl',
    { type: 'session', id: 'h', timestamp: '2026-03-30T07:00:00Z' },
    says('2026-03-29T22:30:00Z'),
    answers('2026-03-30T07:00:00Z', 'constructor', { input: '5', output: 2, cacheRead: 'x' }),
    answers('2026-03-30T12:00:00Z', '__proto__', { input: 9 }),
    says('2026-04-01T07:00:00Z'),
    says('never'),
    says(undefined),
    '{"type":"message","timestamp":"2026-03-30T07:0',
  )
  session('project/b.txt', says('2026-03-30T07:00:00Z'))
  const { days, ranges } = await store.computeStats(NOW)
  expect(days.at(-1)).toMatchObject({ date: '2026-03-30', messages: 3, tokens: 16 })
  expect(Object.entries(days.at(-1)!.tokensByModel)).toEqual([
    ['constructor', 7],
    ['__proto__', 9],
  ])
  expect(ranges['7']).toEqual({
    sessions: 1,
    messages: 3,
    totalTokens: 16,
    activeDays: 1,
    currentStreak: 1,
    longestStreak: 1,
    peakHour: 0,
    models: [
      { model: '__proto__', name: null, input: 9, output: 0, cacheRead: 0, cacheWrite: 0 },
      { model: 'constructor', name: 'New', input: 5, output: 2, cacheRead: 0, cacheWrite: 0 },
    ],
  })
})

describe.each(['Europe/Berlin', 'America/Santiago', 'UTC'])('in %s', (zone) => {
  test.each(['2026-03-30', '2026-04-06', '2026-10-26', '2027-03-28'])(
    'the year before %s has each day once, at any hour',
    async (day) => {
      process.env.TZ = zone
      for (const time of ['00:10', '12:00', '23:50']) {
        const { days } = await store.computeStats(new Date(`${day}T${time}`))
        const expected = Array.from({ length: 365 }, (_, index) =>
          new Date(Date.parse(`${day}T00:00Z`) - index * 86_400_000).toISOString().slice(0, 10),
        )
        expect(days.map(({ date }) => date)).toEqual(expected.reverse())
      }
    },
  )
})

test('a streak that ended yesterday is the longest, not the current one', async () => {
  const days = Array.from({ length: 10 }, (_, index) =>
    says(new Date(NOW.getTime() - (index + 1) * 86_400_000).toISOString()),
  )
  session('project/a.jsonl', ...days)
  const { ranges } = await store.computeStats(NOW)
  expect(ranges['7']).toMatchObject({ currentStreak: 0, longestStreak: 6 })
  expect(ranges['30']).toMatchObject({ currentStreak: 0, longestStreak: 10, activeDays: 10 })
})

test('a deleted session keeps its numbers for 400 days, through restarts', async () => {
  const path = session('project/a.jsonl', says('2026-03-30T07:00:00Z'))
  await store.refresh(NOW)
  session('project/a.jsonl', says('2026-03-30T07:00:00Z'), says('2026-03-30T07:01:00Z'))
  await store.captureBeforeDelete(path)
  rmSync(path)
  store = open()
  expect((await store.computeStats(NOW)).ranges['7'].messages).toBe(2)
  onTestFinished(() => void vi.useRealTimers())
  const sessions = async (now: string) => {
    vi.setSystemTime(now)
    await store.flush()
    return Object.keys(JSON.parse(readFileSync(join(dir, 'stats.json'), 'utf8')).sessions)
  }
  expect(await sessions('2027-05-04T23:00')).toEqual(['a'])
  expect(await sessions('2027-05-05T01:00')).toEqual([])
})

test('an older store is read again where its sessions still exist', async () => {
  const days = { '2026-03-30': { messages: 1, models: { m: { input: 4 } } } }
  const path = session(
    'project/a.jsonl',
    says('2026-03-30T07:00:00Z'),
    says('2026-03-30T08:00:00Z'),
  )
  const sessions = {
    a: { filePath: path, mtimeMs: clock * 1000, days },
    gone: { filePath: '/gone.jsonl', mtimeMs: 1, days },
  }
  writeFileSync(join(dir, 'stats.json'), JSON.stringify({ version: 1, sessions }))
  const { ranges } = await store.computeStats(NOW)
  expect(ranges['7']).toMatchObject({ messages: 3, totalTokens: 4 })
  await store.flush()
  expect(JSON.parse(readFileSync(join(dir, 'stats.json'), 'utf8'))).toMatchObject({ version: 2 })
})

const GOOD_DAY = { messages: 1, models: {}, hours: { 9: 1 } }
const withGoneSession = (day: unknown) =>
  JSON.stringify({ version: 2, sessions: { gone: { days: { '2026-03-30': day } } } })

test.each([
  '{"version":2,"sess',
  withGoneSession({ ...GOOD_DAY, messages: 'many' }),
  withGoneSession({ ...GOOD_DAY, models: { m: null } }),
  withGoneSession({ ...GOOD_DAY, hours: { 9: '1' } }),
])('a store that holds %s is set aside, and spoils no figure', async (text) => {
  writeFileSync(join(dir, 'stats.json'), text)
  session('project/a.jsonl', says('2026-03-30T07:00:00Z'))
  expect((await store.computeStats(NOW)).ranges['7'].messages).toBe(1)
  await store.flush()
  expect(readdirSync(dir).filter((name) => name.startsWith('stats.json'))).toHaveLength(2)
})
