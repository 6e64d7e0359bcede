import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  describeRepoSetDraftProblem,
  repoSetDraftProblem,
  uniqueRepoName,
} from '../../../shared/git/repo-sets'
import type { RepoSetMember } from '../../../shared/types/git'
import { gitSandbox } from '../../../test/git'
import {
  checkoutForLinkedTask,
  checkoutLinkedTask,
  readLinkedRepoStatuses,
  removeLinkedTaskCheckouts,
} from './checkouts'
import { inspectRepoFolder, RepoSetStore } from './repo-sets'

const { git, path, repo, write } = gitSandbox()

const member = (name: string, sourcePath: string, role: RepoSetMember['role'] = 'linked') => ({
  name,
  sourcePath,
  role,
})
const isolated = (taskId: string) => ({
  mode: 'isolated' as const,
  taskId,
  branch: `vell/${taskId}`,
  worktreesDir: path('worktrees'),
})

test('an isolated task works on its own worktrees, which go with it unless they hold changes', async () => {
  const api = repo('api', { a: 'a' })
  const web = repo('web', { a: 'a' })
  write(web, { untracked: '' })
  const repos = await checkoutLinkedTask(
    [member('API', api, 'main'), member('web', web)],
    isolated('t1'),
  )
  expect(repos).toEqual([
    {
      ...member('API', api, 'main'),
      repoRoot: api,
      workPath: path('worktrees/api/api-t1-api'),
      branch: 'vell/t1',
      baseRef: git(api, 'rev-parse', 'HEAD'),
      managed: true,
    },
    expect.objectContaining({ workPath: path('worktrees/web/web-t1-web'), sourceWasDirty: true }),
  ])
  write(repos[0]!.workPath, { new: '' })
  git(repos[0]!.workPath, 'switch', '--quiet', '--create', 'other')
  rmSync(repos[1]!.workPath, { recursive: true })
  expect(await readLinkedRepoStatuses(repos, 'web')).toMatchObject([
    { branch: 'other', exists: true, focused: false, changedFiles: 1, newFiles: ['new'] },
    { branch: 'vell/t1', exists: false, focused: true, changedFiles: 0, sourceWasDirty: true },
  ])
  expect(await removeLinkedTaskCheckouts(repos)).toEqual([repos[0]!.workPath])
})

test.each([
  ['Клиент', 'Сервер'],
  ['客户端', '服务器'],
  ['C++', 'C#'],
])('%s and %s get folders of their own', async (first, second) => {
  const members = [first, second].map((name, at) =>
    member(name, repo(`spelled/${name}`, { a: 'a' }), at === 0 ? 'main' : 'linked'),
  )
  const task = isolated(`t-${first.length}-${second.length}`)
  const repos = await checkoutLinkedTask(members, task)
  // What was deleted by hand is still the task's.
  rmSync(repos[0]!.workPath, { recursive: true })
  const added = member('?', repo(`spelled/${first}/?`, { a: 'a' }))
  const { workPath } = await checkoutForLinkedTask(added, task, repos)
  expect(new Set([...repos.map((each) => each.workPath), workPath])).toHaveProperty('size', 3)
})

test('a start that fails in one repository leaves nothing in the others', async () => {
  const dir = repo('first', { a: 'a' })
  const members = [
    member('first', dir, 'main'),
    member('Second', path('gone')),
    member('third', dir),
  ]
  await expect(checkoutLinkedTask(members, isolated('t2'))).rejects.toThrow(
    /^Could not prepare "Second" for the task\. No repository was changed\. /,
  )
  expect(git(dir, 'branch', '--list', 'vell/*')).toBe('')
  expect(existsSync(path('worktrees/first/first-t2-first'))).toBe(false)
})

test('a task in place makes nothing and removes nothing', async () => {
  const dir = repo('place', { a: 'a' })
  git(dir, 'checkout', '--quiet', '--detach')
  const repos = await checkoutLinkedTask([member('p', dir, 'main')], {
    ...isolated('t3'),
    mode: 'inPlace',
  })
  expect(repos).toEqual([
    { ...member('p', dir, 'main'), repoRoot: dir, workPath: dir, branch: null, managed: false },
  ])
  expect(await removeLinkedTaskCheckouts(repos)).toEqual([])
  expect(existsSync(dir)).toBe(true)
})

test('a set is saved with its working trees, and found again', async () => {
  const one = repo('one', { 'sub/a': 'a' })
  const two = repo('two', { a: 'a' })
  const file = path('data/repo-sets.json')
  const store = new RepoSetStore(file)
  const draft = {
    name: ' Shop ',
    members: [member(' One ', join(one, 'sub'), 'main'), member('two', two)],
  }
  const saved = await store.save(draft)
  expect(saved).toMatchObject({
    id: expect.stringMatching(/^rs-\d+-[0-9a-z]{6}$/),
    name: 'Shop',
    members: [member('One', one, 'main'), member('two', two)],
  })
  const renamed = await store.save({ ...saved, name: 'App' })
  expect(await new RepoSetStore(file).list()).toEqual([renamed])
  expect(renamed).toMatchObject({ id: saved.id, createdAt: saved.createdAt })

  writeFileSync(file, '{"sets": [')
  const recovered = new RepoSetStore(file)
  expect((await recovered.list()).map(({ name }) => name)).toEqual(['Shop'])
  await recovered.delete(saved.id)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ version: 1, sets: [] })
  expect(JSON.parse(readFileSync(`${file}.bak`, 'utf8')).sets).toHaveLength(1)
  await expect(recovered.save({ ...draft, id: saved.id })).rejects.toThrow('no longer exists')
})

test('a set that could not be saved is not there', async () => {
  writeFileSync(path('no-folder'), '')
  const store = new RepoSetStore(path('no-folder/sets.json'))
  const members = [
    member('a', repo('first', { a: 'a' }), 'main'),
    member('b', repo('second', { a: 'a' })),
  ]
  await expect(store.save({ name: 's', members })).rejects.toThrow()
  expect(await store.list()).toEqual([])
})

test('no folder and no repository stands in a set twice', async () => {
  const dir = repo('twice', { a: 'a' })
  git(dir, 'worktree', 'add', '--quiet', path('twice-tree'))
  const store = new RepoSetStore(path('twice.json'))
  const save = (...members: RepoSetMember[]) => store.save({ name: 's', members })
  await expect(save(member('a', dir, 'main'), member('b', `${dir}/`))).rejects.toThrow('two times')
  await expect(save(member('a', dir, 'main'), member('b', path('twice-tree')))).rejects.toThrow(
    '"b" is a second checkout',
  )
  await expect(inspectRepoFolder(path('missing'))).rejects.toThrow('does not exist')
  await expect(inspectRepoFolder(path())).rejects.toThrow('not in a git repository')
})

test.each([
  [' ', [], 'Give the set a name.'],
  ['s', ['a main'], 'Add at least 2 repositories.'],
  ['s', ['a main', ' linked'], 'Give each repository a name.'],
  ['s', ['App main', 'app main'], 'Two repositories are named "app". Give each one its own name.'],
  ['s', ['a main', 'b main'], 'Select one main repository.'],
  ['s', ['a main', 'b linked'], null],
])('a draft %j with %j', (name, members, text) => {
  const problem = repoSetDraftProblem(
    name,
    members.map((entry) => {
      const [memberName = '', role] = entry.split(' ')
      return { name: memberName, role: role as RepoSetMember['role'] }
    }),
  )
  expect(problem && describeRepoSetDraftProblem(problem)).toBe(text)
})

test('a name is made free by a number', () => {
  expect(uniqueRepoName('api', ['API', 'api-2'])).toBe('api-3')
  expect(uniqueRepoName('Web', [])).toBe('Web')
})
