import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { RepoSetMember, ShipRequest } from '../../../shared/types/git'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { request } from '../../../test/requests'
import { sanitizePath } from '../../sessions/project-folders'
import { getSessionsRoot } from '../../sessions/session-roots'
import { closeWorkspaces, openWorkspaces } from '../../workspaces/testing'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { registerGitConveyorHandlers } from '../conveyor-handlers'
import { registerLinkedTaskHandlers } from './handlers'

const { git, path, repo, write } = gitSandbox()
const broadcast = vi.fn()
const SHIP: ShipRequest = { message: 'Change', title: 'Task', body: '', newFiles: {} }
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(path('data'))
  registerGitConveyorHandlers({ workspaceManager: manager, broadcast })
  registerLinkedTaskHandlers({ workspaceManager: manager, broadcast })
})
afterAll(() => closeWorkspaces(manager))

const member = (name: string, role: RepoSetMember['role']) => ({
  name,
  sourcePath: repo(name, { a: 'a\n', '.gitignore': '.env\n' }),
  role,
})

test('while a task ships, nothing else changes its repositories', async () => {
  const members = [member('app', 'main'), member('api', 'linked')]
  const set = await request('repo-set:save', { name: 'Shop', members })
  const task = await request('linked-task:create', { setId: set.id, mode: 'isolated', name: ' ' })
  expect(task).toMatchObject({ name: 'Shop', kind: 'repoSet' })
  manager.setActiveWorkspace(task.id)
  for (const { sourcePath } of members) {
    git(sourcePath, 'clone', '--quiet', '--bare', '.', `${sourcePath}.git`)
    git(sourcePath, 'remote', 'add', 'origin', `${sourcePath}.git`)
  }
  const hook = `#!/bin/sh\ntouch '${path('reached')}'\nwhile [ ! -e '${path('go')}' ]; do sleep 0.02; done\n`
  write(members[0]!.sourcePath, { '.git/hooks/pre-commit': hook })
  chmodSync(`${members[0]!.sourcePath}/.git/hooks/pre-commit`, 0o755)
  write(task.path, { a: 'new\n' })

  const { runtimeId } = manager.createSessionRuntime(task.id, null)
  manager.setSessionRuntimeActivity(runtimeId, 'needs-approval')
  await expect(request('linked-task:ship', task.id, SHIP)).rejects.toThrow('still working')
  manager.setSessionRuntimeActivity(runtimeId, null)

  const shipped = request('linked-task:ship', task.id, SHIP)
  await eventually(() => expect(existsSync(path('reached'))).toBe(true))
  const target = { workspaceId: task.id, folder: task.path, branch: 'main' }
  const others = [
    () => request('linked-task:ship', task.id, SHIP),
    () => request('linked-task:add-repo', task.id, repo('more', { a: 'a' })),
    () => request('git:switch-branch', target, 'main'),
    () => request('git:create-branch', target, 'other'),
    () => request('git:conveyor-commit', target, { message: 'x' }),
    () => request('git:conveyor-push', target, 'origin/main'),
    () => manager.removeWorkspace(task.id),
  ]
  for (const other of others) await expect(other()).rejects.toThrow('Another Git operation')
  write(path(), { go: '' })
  expect((await shipped).repos).toMatchObject([
    { name: 'api', outcome: 'unchanged' },
    { name: 'app', failedStep: 'pullRequest', error: expect.stringContaining('GitHub remote') },
  ])
  expect(broadcast).toHaveBeenCalledExactlyOnceWith('event:file-change', {
    changeType: 'change',
    relativePath: '.',
  })

  // What closing the tab would lose stays, and is named.
  write(task.path, { '.env': 'KEY=1' })
  const closed = await manager.removeWorkspace(task.id)
  expect(closed).toEqual({ worktreeRemoved: true, preservedWorktreePaths: [task.path] })
  expect(existsSync(`${task.path}/.env`)).toBe(true)
})

test('a task that works in place begins with a conversation of its own', async () => {
  const project = member('shared', 'main')
  const folder = join(getSessionsRoot(), sanitizePath(project.sourcePath))
  const records = [
    { type: 'session', id: 's', cwd: project.sourcePath },
    { type: 'message', id: 'm', message: { role: 'user', content: "The project's" } },
  ]
  write(folder, { 'last.jsonl': records.map((record) => `${JSON.stringify(record)}\n`).join('') })
  const members = [project, member('beside', 'linked')]
  const set = await request('repo-set:save', { name: 'Shared', members })
  const { id } = await request('linked-task:create', { setId: set.id, mode: 'inPlace' })
  await eventually(() =>
    expect(manager.getSessionRuntimes(id)).toMatchObject([{ sessionPath: expect.any(String) }]),
  )
  expect(manager.getSessionRuntimes(id)[0]?.sessionPath).not.toBe(join(folder, 'last.jsonl'))
})

test('a request of the wrong shape runs nothing', async () => {
  const refused = (text: string, answer: Promise<unknown>) => expect(answer).rejects.toThrow(text)
  const draft = { name: 'x', members: [{ name: 'x', sourcePath: '/', role: 'other' }] }
  await refused('the role main or linked', request('repo-set:save', draft as never))
  await refused('needs a name', request('repo-set:save', { ...draft, id: 42 } as never))
  const options = { setId: 'rs-0', mode: 'inPlace' as const }
  await refused('no longer exists', request('linked-task:create', options))
  await refused(
    'the mode isolated',
    request('linked-task:create', { ...options, mode: 'x' } as never),
  )
  const newFiles = { app: 'a' } as never
  await refused('string arrays', request('linked-task:ship', 'w', { ...SHIP, newFiles }))
  await refused('not a linked task', request('linked-task:ship', 'w', SHIP))
})
