import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { UntrustedRepositoryError } from '../../git/repository-trust'
import { teamAutoSummaryDelay } from './auto-summary'
import { normalizeTeamChainRequest } from './chain-request'
import { ChainRequests } from './chain-requests'
import { summaryPrompt } from './summary-prompt'
import { ensureTeamWorktree } from './team-worktree'

const quiet = { hadWork: true, busyWorkers: 0, leaderBusy: false, lastWorkerActivityAt: 0 }
test.each([
  [{ lastSummaryAt: null }, 1000, 1500],
  [{ lastSummaryAt: 1000 }, 3000, 3000],
  [{ lastSummaryAt: null }, 2500, 0],
  [{ lastSummaryAt: null, hadWork: false }, 9000, null],
  [{ lastSummaryAt: null, busyWorkers: 1 }, 9000, null],
  [{ lastSummaryAt: null, leaderBusy: true }, 9000, null],
])('with %o at %i the leader is asked in %s', (change, now, delay) => {
  expect(teamAutoSummaryDelay({ ...quiet, ...change }, now)).toBe(delay)
})

const task = { subject: 's', description: 'd', assignee: 'a' }
const request = { version: 1, id: ' r-1 ', sessionId: 's', teamId: 't', tasks: [task] }

test.each([
  [{ version: 2 }],
  [{ id: '../x' }],
  [{ id: '..' }],
  [{ teamId: undefined }],
  [{ tasks: [] }],
  [{ tasks: Array(33).fill(task) }],
  [{ tasks: [{ ...task, description: ' ' }] }],
])('a request with %o is none', (change) => {
  expect(normalizeTeamChainRequest({ ...request, ...change })).toBeNull()
})

test('a request gives its tasks once, also when its answer can’t be written at first', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'requests-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const asked: string[] = []
  const requests = new ChainRequests(folder, async ({ id }) => {
    asked.push(id)
    return { version: 1, id, ok: false, error: 'No.' }
  })
  const put = (name: string, content: unknown) =>
    writeFileSync(join(folder, `${name}.request.json`), JSON.stringify(content))
  put('a', request)
  put('b', { ...request, id: 'r-2' })
  writeFileSync(join(folder, 'half.request.json'), '{"version":1,')
  // A folder stands where the first answer belongs.
  mkdirSync(join(folder, 'r-1.response.json/x'), { recursive: true })
  await requests.pass()
  await requests.pass()
  expect(readdirSync(folder).sort()).toEqual([
    'a.request.json',
    'r-1.response.json',
    'r-2.response.json',
  ])
  rmSync(join(folder, 'r-1.response.json'), { recursive: true })
  await requests.pass()
  expect(asked).toEqual(['r-1', 'r-2'])
  expect(readdirSync(folder).sort()).toEqual(['r-1.response.json', 'r-2.response.json'])
  expect(JSON.parse(readFileSync(join(folder, 'r-1.response.json'), 'utf8'))).toMatchObject({
    ok: false,
  })
})

const { git, path, repo } = gitSandbox()

test('a teammate’s checkout is its own, kept, and of this repository', async () => {
  const own = repo('own', { a: '1' })
  const other = repo('other', { b: '1' })
  const team = path('team')
  const open = (base: string) => ensureTeamWorktree(base, team, 'abcdefghijklmnop', 'my scout')
  const { cwd, fallback } = await open(own)
  expect(fallback).toBe(false)
  expect(git(cwd, 'branch', '--show-current')).toBe('vell-teams/abcdefghijkl/my-scout')
  writeFileSync(join(cwd, 'a'), '2')
  expect(await open(own)).toEqual({ cwd, fallback: false })
  expect(await open(other)).toMatchObject({ cwd: other, fallback: true })

  // A worktree of the user's that was moved looks just as stale to git as ours that was removed.
  git(own, 'worktree', 'add', '--detach', path('theirs'))
  writeFileSync(path('theirs', 'a'), 'staged')
  git(path('theirs'), 'add', 'a')
  renameSync(path('theirs'), path('moved'))
  for (const removed of [cwd, team]) {
    rmSync(removed, { recursive: true })
    expect(await open(own)).toEqual({ cwd, fallback: false })
  }
  expect(git(path('moved'), 'show', ':a')).toBe('staged')

  const plain = path('plain')
  mkdirSync(plain)
  expect(await open(plain)).toMatchObject({ cwd: plain, fallback: true })
})

test('without trust a teammate gets no checkout, and not the user’s either', async () => {
  const own = repo('filtered', { '.gitattributes': '*.txt filter=own', 'a.txt': '1' })
  git(own, 'config', 'filter.own.smudge', 'cat')
  const opening = ensureTeamWorktree(own, path('filtered-team'), 'team', 'scout')
  await expect(opening).rejects.toThrow(UntrustedRepositoryError)
})

test('a checkout that is still being made is waited for', async () => {
  const own = repo('slow', { a: '1' })
  const done = path('hook-done')
  const hook = join(own, '.git/hooks/post-checkout')
  writeFileSync(hook, `#!/bin/sh\nsleep 0.5; touch '${done}'\n`, { mode: 0o755 })
  const open = () => ensureTeamWorktree(own, path('slow-team'), 'team', 'scout')
  const calledOff = open()
  const folder = path('slow-team/worktrees/scout')
  await eventually(() => expect(existsSync(folder)).toBe(true))
  expect(await open()).toEqual({ cwd: folder, fallback: false })
  expect(existsSync(done)).toBe(true)
  await calledOff
})

test('the leader learns which tasks have lost their teammate, and is sent to the inbox while there is one', () => {
  const team = (...statuses: ('running' | 'stopped')[]) => {
    const names = ['scout', 'smith'].slice(0, statuses.length)
    const shared = { roleId: 'r', roleName: 'R', isWorking: false, pid: null, sessionFile: null }
    const members = names.map((name, at) => ({ ...shared, name, status: statuses[at]! }))
    const subject = 'Build\n- smith: #9'
    const task = { id: '1', owner: 'scout', roleName: 'R', subject, status: 'in_progress' as const }
    const next = { ...task, id: '2', status: 'pending' as const }
    return summaryPrompt({ members, chain: { chainId: 'c', tasks: [task, next] } })
  }
  expect(team('running')).toMatch(/finished their current work.*`team_inbox`/)
  for (const prompt of [team('stopped', 'running'), team('stopped')]) {
    expect(prompt).toMatch(/^- scout: #1 Build - smith: #9\n- scout: #2 Build/m)
    expect(prompt).not.toContain('finished')
  }
  expect(team('stopped', 'running')).toContain('`team_inbox`')
  expect(team('stopped')).not.toContain('`team_inbox`')
})
