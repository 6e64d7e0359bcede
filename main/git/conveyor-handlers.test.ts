import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import type { CommitOptions } from '../../shared/types/git'
import { eventually } from '../../test/eventually'
import { addHook, gitSandbox, untilGo } from '../../test/git'
import { request } from '../../test/requests'
import { registerFileHandlers } from '../files/file-handlers'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { registerGitConveyorHandlers } from './conveyor-handlers'

const { git, path, repo, write } = gitSandbox()
const broadcast = vi.fn()
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(path('data'))
  registerGitConveyorHandlers({ workspaceManager: manager, broadcast })
  registerFileHandlers({ workspaceManager: manager, approvedAttachmentPaths: new Set() })
})
afterAll(() => closeWorkspaces(manager))

async function open(name: string) {
  const folder = repo(name, { a: 'a' })
  const { id } = await manager.createWorkspace(name, folder)
  return { id, folder, target: { workspaceId: id, folder, branch: 'main' } }
}

test('an action goes to the workspace and folder that it was issued for, or nowhere', async () => {
  await expect(request('git:conveyor-status')).rejects.toThrow('No active workspace')
  const one = await open('one')
  const two = await open('two')
  manager.setActiveWorkspace(two.id)
  write(one.folder, { a: '1' })
  write(two.folder, { a: '2' })
  const changed = 'The active workspace changed'
  const message = 'Change'
  for (const target of [one.target, { ...two.target, folder: one.folder }]) {
    await expect(request('git:conveyor-commit', target, { message })).rejects.toThrow(changed)
    const pullRequest = request('git:conveyor-create-pr', target, { title: 'x', body: '' })
    await expect(pullRequest).rejects.toThrow(changed)
  }
  const foreign = request('git:conveyor-push', { ...two.target, folder: one.folder }, 'origin/main')
  await expect(foreign).rejects.toThrow(changed)
  const status = await request('git:conveyor-commit', two.target, { message })
  expect(status).toMatchObject({ folder: two.folder, lastCommitMessage: message, dirtyFiles: 0 })
  expect(git(one.folder, 'status', '--porcelain')).toBe('M a')
})

test('a view is told of the workspace that it names, whichever is the active one', async () => {
  const changed = await open('changed')
  manager.setActiveWorkspace((await open('clean')).id)
  write(changed.folder, { a: 'new' })
  const { id, folder } = changed
  expect(await request('file:shown-changes', false, undefined, id)).toMatchObject({
    folder,
    value: { diff: expect.stringContaining('+new') },
  })
  expect(await request('git:conveyor-status', id)).toMatchObject({ folder, dirtyFiles: 1 })
  expect(await request('git:status', id)).toHaveProperty('a')
  expect((await request('git:status-changes', undefined, id)).value).toHaveProperty('a')
})

test('a request of the wrong shape runs nothing', async () => {
  const { id, target } = await open('shapes')
  manager.setActiveWorkspace(id)
  const bad = [{ message: 'x', newFiles: [] }, { message: 1 }, { message: 'x', paths: null }, []]
  for (const options of bad) {
    const commit = request('git:conveyor-commit', target, options as never)
    await expect(commit).rejects.toThrow('Commit message must be a string')
  }
  const withoutBase = { title: 'x', body: '', base: null }
  await expect(request('git:conveyor-create-pr', target, withoutBase as never)).rejects.toThrow(
    'Pull request title, body',
  )
  await expect(request('git:conveyor-push', id as never, '')).rejects.toThrow('must be strings')
})

test('branches change while no agent works, and every view hears of it', async () => {
  const { id, folder, target } = await open('branches')
  manager.setActiveWorkspace(id)
  expect(await request('git:create-branch', target, 'topic')).toMatchObject({ ok: true })
  expect(broadcast.mock.calls).toEqual([
    ['event:file-change', { changeType: 'change', relativePath: '.' }],
  ])
  const { runtimeId } = manager.createSessionRuntime(id, null)
  manager.setSessionRuntimeActivity(runtimeId, 'needs-approval')
  const refusals = {
    'Wait for all agents': await request('git:switch-branch', target, 'main'),
    'The active workspace changed': await request(
      'git:switch-branch',
      { ...target, workspaceId: 'other' },
      'main',
    ),
  }
  for (const [text, answer] of Object.entries(refusals)) {
    expect(answer).toEqual({ ok: false, error: expect.stringContaining(text) })
  }
  manager.setSessionRuntimeActivity(runtimeId, null)
  expect(await request('git:switch-branch', target, 'main')).toMatchObject({ ok: true })
  expect(git(folder, 'branch', '--show-current')).toBe('main')
  expect(broadcast).toHaveBeenCalledTimes(2)
})

test('the model of the session in front describes a commit, whichever is in front later', async () => {
  const asked = await open('asked')
  const other = await open('other')
  manager.setActiveWorkspace(asked.id)
  const logFile = path('agent.log')
  Object.assign(process.env, scriptEnv({ print: [{ say: 'Change a' }] }, logFile))
  const { runtimeId } = manager.createNewSessionRuntime(asked.id)
  await manager.startSessionRuntime(runtimeId, { cwd: asked.folder })
  write(asked.folder, { a: '1' })
  const suggestion = request('git:commit-message-generate', asked.target, { force: false })
  manager.setActiveWorkspace(other.id)
  expect(await suggestion).toEqual({ message: 'Change a', error: null })
  expect(readLog(logFile).find(({ event }) => event === 'print')?.args).toContain('--provider')
})

test('a commit looks twice at most for commands that the repository names', async () => {
  const top = repo('counted', { 'app/a': 'a', 'app/b': 'b', 'app/c': 'c' })
  const folder = path('counted/app')
  const { id } = await manager.createWorkspace('counted', folder)
  manager.setActiveWorkspace(id)
  const commit = async (options: Omit<CommitOptions, 'message'>) => {
    const trace = path(`trace ${randomUUID()}`)
    vi.stubEnv('GIT_TRACE', trace)
    const target = { workspaceId: id, folder, branch: 'main' }
    await request('git:conveyor-commit', target, { message: 'x', ...options }).catch(() => {})
    vi.unstubAllEnvs()
    return readFileSync(trace, 'utf8').match(/git config -z --show-scope/g)?.length
  }
  write(folder, { a: '1' })
  expect(await commit({})).toBe(2)
  // With files to announce and to take back, and with one that the hook adds.
  write(folder, { a: '2', b: '2', new: 'n' })
  git(folder, 'add', 'b')
  const selection = { paths: ['app/a', 'app/new'], newFiles: ['app/new'] }
  addHook(top, 'pre-commit', 'exit 1')
  expect(await commit(selection)).toBe(2)
  addHook(top, 'pre-commit', 'echo 3 > app/c; git add app/c')
  expect(await commit(selection)).toBe(2)
  expect(git(top, 'status', '--porcelain')).toBe('M  app/b')
})

test('no command runs because an earlier look found none', async () => {
  const { id, folder, target } = await open('changing')
  manager.setActiveWorkspace(id)
  write(folder, { '.gitattributes': 'a filter=trap\n' })
  git(folder, 'branch', 'other')
  git(folder, 'config', '--file', '.git/others', 'filter.trap.clean', 'touch sprung; cat')
  git(folder, 'config', 'includeIf.onbranch:other.path', 'others')
  git(folder, 'add', '.gitattributes')
  git(folder, 'commit', '--quiet', '--message', 'Trap')
  git(folder, 'branch', '--force', 'other')
  const change = () => {
    write(folder, { a: 'b' })
    utimesSync(join(folder, 'a'), 1_000_000, 1_000_000)
  }
  // Git writes files by then, and the branch is another when the request goes on.
  addHook(folder, 'post-checkout', 'echo b > a; touch -t 200001010000 a')
  await expect(request('git:switch-branch', target, 'other')).rejects.toThrow('touch sprung')
  git(folder, '-c', 'filter.trap.clean=cat', 'switch', '--quiet', '--force', 'main')

  change()
  addHook(folder, 'pre-commit', `touch .git/reached; ${untilGo(folder)}`)
  const commit = request('git:conveyor-commit', target, { message: 'x' })
  await eventually(() => expect(existsSync(join(folder, '.git/reached'))).toBe(true))
  expect(await request('git:conveyor-status', id)).toMatchObject({ branch: 'main', dirtyFiles: 1 })
  git(folder, 'config', 'include.path', 'others')
  expect(await request('git:conveyor-status', id)).toHaveProperty('untrusted')
  write(folder, { '.git/go': '' })
  await expect(commit).rejects.toThrow('touch sprung')
  expect(existsSync(join(folder, 'sprung'))).toBe(false)
})
