import { execFileSync } from 'node:child_process'
import {
  existsSync,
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
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { TeamConfigMember } from '../../../shared/types/teams'
import { acquireLock, withFileLock } from './file-lock'
import { isPlainTeamReport, writeMailboxMessage } from './mailbox'
import {
  updateTeamConfigFile,
  withGuiMembersOffline,
  withInvocationMembers,
  workerSessionFile,
} from './team-config'
import {
  allocateTaskIds,
  createPlannedTeamTaskChain,
  readLatestTeamTaskChain,
  readOpenTeamTaskChains,
  readTeamTaskChainProgress,
} from './team-tasks'

let dir: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'team-'))
})
afterEach(() => rmSync(dir, { recursive: true }))

const read = (...path: string[]) => JSON.parse(readFileSync(join(dir, ...path), 'utf8'))

test('the lock of a dead writer is taken over by one alone', async () => {
  const lock = join(dir, 'x.lock')
  writeFileSync(lock, '{}')
  const old = new Date(Date.now() - 61_000)
  utimesSync(lock, old, old)
  let holders = 0
  let most = 0
  const work = async () => {
    most = Math.max(most, ++holders)
    await new Promise((resolve) => setTimeout(resolve, 5))
    holders--
  }
  await Promise.all(Array.from({ length: 8 }, () => withFileLock(lock, work)))
  expect(most).toBe(1)
  expect(readdirSync(dir)).toEqual([])
})

test('a lock that has gone to somebody else is not released', async () => {
  const lock = join(dir, 'x.lock')
  const release = await acquireLock(lock)
  writeFileSync(lock, 'theirs')
  await release()
  expect(readFileSync(lock, 'utf8')).toBe('theirs')
})

test.skipIf(process.platform === 'win32')('a full disk leaves no lock behind', () => {
  const lock = join(dir, 'x.lock')
  const module = pathToFileURL(join(import.meta.dirname, 'file-lock.ts')).href
  const script = `import(${JSON.stringify(module)})
    .then(({ acquireLock }) => acquireLock(${JSON.stringify(lock)}))
    .then(() => console.log('locked'), ({ code }) => console.log(code))`
  // No file may hold a byte, which for whoever writes one is the same.
  const shell = 'ulimit -f 0 && exec "$0" --import tsx --eval "$1"'
  const args = ['-c', shell, process.execPath, script]
  expect(execFileSync('sh', args, { encoding: 'utf8' }).trim()).toBe('EFBIG')
  expect(readdirSync(dir)).toEqual([])
})

const member = (name: string, change = {}): TeamConfigMember => ({
  name,
  role: 'worker',
  status: 'online',
  addedAt: 'then',
  ...change,
})
const start = (members: TeamConfigMember[], now: string) => ({
  ...{ teamId: 't', taskListId: 't', leadName: 'team-lead', style: '', squadId: 's' },
  members,
  now,
})

test('a new start replaces its own teammates and nobody else', async () => {
  const hooks = { policy: 1 }
  writeFileSync(join(dir, 'config.json'), '{ "version": 1, "mem')
  const first = start([member('my scout', { sessionFile: '/s', cwd: '/w' }), member('b')], '1')
  await updateTeamConfigFile(dir, (current) => withInvocationMembers(current, first))
  // What nobody could read is kept.
  expect(readdirSync(dir).filter((name) => name.includes('damaged'))).toHaveLength(1)

  const stored = read('config.json')
  stored.members.push(member('own'))
  writeFileSync(join(dir, 'config.json'), JSON.stringify({ ...stored, hooks }))
  const next = await updateTeamConfigFile(dir, (current) =>
    withInvocationMembers(current, start([member('own', { meta: { a: 1 } }), member('c')], '2')),
  )
  expect(next).toMatchObject({ hooks, createdAt: '1', updatedAt: '2' })
  expect(next?.members.map(({ name }) => name)).toEqual(['team-lead', 'own', 'c'])
  expect(next?.members[1]).toMatchObject({ addedAt: 'then', meta: { a: 1, squadId: 's' } })

  const offline = await updateTeamConfigFile(dir, (current) =>
    withGuiMembersOffline(current, '3', ['c']),
  )
  expect(offline?.members.map(({ status }) => status)).toEqual(['online', 'online', 'offline'])
  expect(workerSessionFile(offline, 'gone')).toBeNull()
})

test('no task ever takes the number of another', async () => {
  const tasks = join(dir, 'tasks')
  expect(await allocateTaskIds(tasks, 2)).toEqual(['1', '2'])
  writeFileSync(join(tasks, '7.json'), '{}')
  rmSync(join(tasks, '.highwatermark'))
  expect(await allocateTaskIds(tasks, 1)).toEqual(['8'])
  writeFileSync(join(tasks, '.highwatermark'), '12abc')
  const both = await Promise.all([allocateTaskIds(tasks, 2), allocateTaskIds(tasks, 2)])
  expect(both.flat().sort()).toEqual(['13', '14', '15', '16'])
  writeFileSync(join(tasks, `${'9'.repeat(30)}.json`), '{}')
  writeFileSync(join(tasks, '.highwatermark'), '9'.repeat(30))
  writeFileSync(join(tasks, '16.json'), '{}')
  expect(await allocateTaskIds(tasks, 2)).toEqual(['17', '18'])
})

const stage = (owner: string, subject = 'Look') => ({
  ...{ owner, subject, description: ' All of it. ' },
  ...{ roleId: 'r', roleName: 'Reviewer' },
})

test('a chain is written whole, announced, and read back as it goes on', async () => {
  const old = await createPlannedTeamTaskChain(dir, 't', [stage('a')])
  const inbox = ['mailboxes', 't', 'inboxes', 'b.json']
  mkdirSync(join(dir, 'mailboxes/t/inboxes'), { recursive: true })
  writeFileSync(join(dir, ...inbox), '{"not":"a list"}')
  const chain = await createPlannedTeamTaskChain(dir, 't', [stage('a'), stage('b', ' ')])
  expect(chain.chainId).not.toBe(old.chainId)
  expect(chain.tasks).toMatchObject([
    { id: '2', subject: 'Look', blockedBy: [] },
    { id: '3', subject: 'Stage 2: Reviewer', blockedBy: ['2'] },
  ])
  const [message] = read(...inbox)
  expect(message).toMatchObject({ from: 'team-lead', read: false })
  expect(JSON.parse(message.text)).toMatchObject({ type: 'task_assignment', taskId: '3' })

  const file = join(dir, 'tasks/t/2.json')
  writeFileSync(
    file,
    JSON.stringify({ ...read('tasks/t/2.json'), status: 'completed', owner: ' ' }),
  )
  writeFileSync(join(dir, 'tasks/t/4.json'), '{"id":"4","owner":"x","status":"pending"}')
  const latest = await readLatestTeamTaskChain(dir, 't')
  expect(latest?.chainId).toBe(chain.chainId)
  expect(latest?.tasks.map(({ id, status }) => `${id} ${status}`)).toEqual([
    '2 completed',
    '3 pending',
  ])
  rmSync(file)
  const progress = await readTeamTaskChainProgress(dir, 't', latest!.tasks)
  expect(progress).toEqual(latest!.tasks)

  const open = async () => (await readOpenTeamTaskChains(dir, 't'))?.tasks.map(({ id }) => id)
  expect(await open()).toEqual(['1', '3'])
  const last = { ...read('tasks/t/3.json'), status: 'completed' }
  writeFileSync(join(dir, 'tasks/t/3.json'), JSON.stringify(last))
  expect(await open()).toEqual(['1'])
})

test('messages are added to what is there', async () => {
  const send = (text: string) =>
    writeMailboxMessage(dir, 'team', 'a b', { from: 'x', text, timestamp: 'now' })
  await Promise.all(['1', '2', '3'].map(send))
  expect(read('mailboxes/team/inboxes/a-b.json')).toHaveLength(3)
  expect(existsSync(join(dir, 'mailboxes/team/inboxes/a-b.json.lock'))).toBe(false)
})

test.each([
  ['done', true],
  ['{not json', true],
  ['{"a":1}', true],
  ['{"type":"idle"}', false],
  ['  ', false],
])('the message %j is a report: %s', (text, isReport) => {
  expect(isPlainTeamReport(text)).toBe(isReport)
})
