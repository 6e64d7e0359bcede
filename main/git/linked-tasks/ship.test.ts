import { rmSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ShipRequest } from '../../../shared/types/git'
import { type PracticeGh, practiceGh, publishOnGithub } from '../../../test/gh'
import { addHook, gitSandbox } from '../../../test/git'
import { checkoutLinkedTask, readLinkedRepoStatuses } from './checkouts'
import { withLinkedPullRequests } from './linked-pull-requests'
import { shipLinkedTask } from './ship'

const { git, path, repo, write, commit } = gitSandbox()
const REQUEST: ShipRequest = { message: 'Change', title: 'Task', body: 'Why', newFiles: {} }
let gh: PracticeGh
let tests = 0

/** A task on clones of repositories on GitHub, the first of them its main one. */
async function startTask(mode: 'isolated' | 'inPlace', ...names: string[]) {
  const place = `task-${++tests}`
  const folders = names.map((name) => {
    const dir = repo(`${place}/${name}`, { a: 'a\n', b: 'b\n' })
    const remote = path(place, `${name}.git`)
    publishOnGithub((...args) => git(dir, ...args), { name: `acme/${name}`, remote })
    return dir
  })
  const remotes = names.map((name) => [`acme/${name}`, path(place, `${name}.git`)])
  gh = practiceGh(path(place, 'gh'), Object.fromEntries(remotes))
  vi.stubEnv('PATH', gh.path)
  const members = names.map((name, index) => ({
    name,
    sourcePath: folders[index]!,
    role: index === 0 ? ('main' as const) : ('linked' as const),
  }))
  const options = { mode, taskId: place, branch: `vell/${place}`, worktreesDir: path('worktrees') }
  return checkoutLinkedTask(members, options)
}
beforeEach(() => vi.unstubAllEnvs())

const outcomes = async (...args: Parameters<typeof shipLinkedTask>) =>
  (await shipLinkedTask(...args)).repos.map((result) =>
    [result.name, result.outcome, 'failedStep' in result && result.failedStep]
      .filter(Boolean)
      .join(' '),
  )
const bodies = () => gh.pulls().map(({ url, body }) => ({ url, links: body.match(/^- .*/gm) }))

test('each pull request names the other once, and a second ship changes nothing', async () => {
  const repos = await startTask('isolated', 'app', 'api')
  for (const { workPath } of repos) write(workPath, { a: 'new\n', 'new 1': '', 'new 2': '' })
  const request = { ...REQUEST, newFiles: { api: ['new 1', 'gone'] } }
  expect(await outcomes(repos, request)).toEqual(['api shipped', 'app shipped'])
  const [api, app] = gh.pulls()
  const linked = [
    { url: api?.url, links: [`- app: ${app?.url}`] },
    { url: app?.url, links: [`- api: ${api?.url}`] },
  ]
  expect(bodies()).toEqual(linked)
  const files = repos.map(({ workPath }) => git(workPath, 'show', '--name-only', '--format='))
  expect(files).toEqual(['a', 'a\nnew 1'])
  expect((await readLinkedRepoStatuses(repos, 'app'))[0]).toMatchObject({
    pullRequestUrl: app?.url,
  })

  const heads = repos.map(({ workPath }) => git(workPath, 'rev-parse', 'HEAD'))
  const edits = gh.calls('pr edit').length
  expect(await outcomes(repos, REQUEST)).toEqual(['api unchanged', 'app unchanged'])
  expect(repos.map(({ workPath }) => git(workPath, 'rev-parse', 'HEAD'))).toEqual(heads)
  expect(gh.calls('pr edit')).toHaveLength(edits)
  expect(gh.calls('pr create')).toHaveLength(2)
})

test('what fails in one repository stops no other, and a retry completes and links', async () => {
  const repos = await startTask('isolated', 'app', 'api', 'idle', 'gone')
  for (const { name, workPath } of repos) if (name !== 'idle') write(workPath, { a: 'new\n' })
  rmSync(repos[3]!.workPath, { recursive: true })
  gh.fail('pr create --repo acme/api', 'no right to do that')
  const failed = ['api failed pullRequest', 'idle unchanged', 'gone missing', 'app shipped']
  expect(await outcomes(repos, REQUEST)).toEqual(failed)
  expect(bodies()).toMatchObject([{ links: null }])

  gh.fail('pr create --repo acme/api', '')
  gh.fail('pr view https://github.com/acme/app', 'no answer')
  const retry = { ...REQUEST, repos: ['api'] }
  expect(await outcomes(repos, retry)).toEqual(['api shipped', 'app failed link'])
  expect(bodies()).toMatchObject([{ links: null }, { links: [expect.stringContaining('- app')] }])
  gh.fail('pr view https://github.com/acme/app', '')
  expect(await outcomes(repos, { ...REQUEST, repos: ['app'] })).toEqual(['app unchanged'])
  expect(bodies()[0]?.links).toEqual([`- api: ${gh.pulls()[1]?.url}`])
})

test('nothing is committed on the base branch, whatever it is called', async () => {
  const repos = await startTask(
    'inPlace',
    'known',
    'unknown',
    'tracked',
    'offline',
    'clean',
    'renamed',
    'outdated',
    'idle',
    'released',
  )
  const [known, unknown, tracked, offline, clean, renamed, outdated, idle, released] = repos.map(
    ({ workPath }) => workPath,
  )
  for (const [index, dir] of [unknown!, tracked!].entries()) {
    // "main" is there as well, so that a guess would go wrong.
    git(dir, 'switch', '--quiet', '--create', 'develop')
    git(dir, 'push', '--quiet', '--set-upstream', 'origin', 'develop')
    const remote = path(`task-${tests}`, `${['unknown', 'tracked'][index]}.git`)
    git(remote, 'symbolic-ref', 'HEAD', 'refs/heads/develop')
  }
  git(tracked!, 'switch', '--quiet', '--create', 'topic', '--track', 'origin/develop')
  git(offline!, 'switch', '--quiet', '--create', 'topic')
  git(offline!, 'remote', 'set-head', 'origin', 'main')
  rmSync(path(`task-${tests}`, 'offline.git'), { recursive: true })
  git(renamed!, 'remote', 'set-head', 'origin', 'main')
  git(path(`task-${tests}`, 'renamed.git'), 'branch', '--move', 'main', 'trunk')
  git(renamed!, 'fetch', '--quiet', '--prune')
  git(renamed!, 'switch', '--quiet', '--create', 'trunk', '--track', 'origin/trunk')
  for (const [index, dir] of [outdated!, idle!].entries()) {
    // Without `--prune`, the old name stays in the clone as if nothing had happened.
    git(dir, 'remote', 'set-head', 'origin', 'main')
    git(path(`task-${tests}`, `${['outdated', 'idle'][index]}.git`), 'branch', '--move', 'trunk')
    git(dir, 'switch', '--quiet', '--create', 'trunk')
    commit(dir, 'Since then')
    git(dir, 'push', '--quiet', '--set-upstream', 'origin', 'trunk')
  }
  git(released!, 'push', '--quiet', 'origin', 'main:develop')
  git(path(`task-${tests}`, 'released.git'), 'symbolic-ref', 'HEAD', 'refs/heads/develop')
  git(released!, 'remote', 'set-head', 'origin', 'develop')
  for (const dir of [known!, unknown!, tracked!, offline!, renamed!, outdated!, released!]) {
    write(dir, { a: 'new\n' })
  }
  const heads = () => repos.map(({ workPath }) => git(workPath, 'rev-parse', 'HEAD'))
  const before = heads()
  const { repos: results } = await shipLinkedTask(repos, REQUEST)
  expect(results).toMatchObject([
    { failedStep: 'commit', error: expect.stringContaining('on the base branch develop') },
    { failedStep: 'commit', error: expect.stringContaining('on the base branch develop') },
    { failedStep: 'commit', error: expect.stringContaining('git ls-remote') },
    { name: 'clean', outcome: 'unchanged' },
    { failedStep: 'commit', error: expect.stringContaining('on the base branch trunk') },
    { failedStep: 'commit', error: expect.stringContaining('on the base branch trunk') },
    { name: 'idle', outcome: 'unchanged' },
    { failedStep: 'commit', error: expect.stringContaining('on the base branch main') },
    { failedStep: 'commit', error: expect.stringContaining('on the base branch main') },
  ])
  expect(heads()).toEqual(before)
  expect(git(clean!, 'status', '--porcelain')).toBe('')
})

test('a ship lands on no other branch than the one that the user saw', async () => {
  const repos = await startTask('inPlace', 'topic', 'shared', 'switched', 'meanwhile')
  const [topic, shared, switched, meanwhile] = repos.map(({ workPath }) => workPath)
  git(shared!, 'push', '--quiet', 'origin', 'main:develop')
  git(shared!, 'switch', '--quiet', '--create', 'feature', 'origin/develop')
  for (const dir of [topic!, switched!, meanwhile!]) {
    git(dir, 'switch', '--quiet', '--create', 'feature', 'origin/main')
  }
  addHook(meanwhile!, 'post-commit', 'git switch --quiet --create other')
  for (const { workPath } of repos) write(workPath, { a: 'new\n' })
  const branches = { topic: 'feature', switched: 'earlier' }
  const { repos: results } = await shipLinkedTask(repos, { ...REQUEST, branches })
  expect(results).toMatchObject([
    { failedStep: 'commit', error: expect.stringMatching(/origin\/develop.*--unset-upstream/) },
    { failedStep: 'commit', error: expect.stringContaining('no longer earlier') },
    { failedStep: 'push', error: expect.stringContaining('no longer feature') },
    { name: 'topic', outcome: 'shipped' },
  ])
  for (const dir of [shared!, switched!]) expect(git(dir, 'status', '--porcelain')).toBe('M a')
  expect(gh.pulls()).toMatchObject([{ base: 'main', branch: 'feature' }])

  git(shared!, 'branch', '--unset-upstream')
  expect(await outcomes(repos, { ...REQUEST, repos: ['shared'] })).toEqual(['shared shipped'])
  expect(git(shared!, 'log', '--format=%s', 'origin/develop')).toBe('Start')
})

test('a commit of what is staged alone is told, and the retry takes the rest', async () => {
  const [app] = await startTask('isolated', 'app')
  write(app!.workPath, { a: 'new\n' })
  git(app!.workPath, 'add', 'a')
  write(app!.workPath, { b: 'new\n' })
  const { repos: results } = await shipLinkedTask([app!], REQUEST)
  const error = expect.stringContaining('did not take every change')
  expect(results).toMatchObject([{ outcome: 'failed', failedStep: 'push', error }])
  expect(git(app!.workPath, 'status', '--porcelain')).toBe('M b')
  expect(await outcomes([app!], REQUEST)).toEqual(['app shipped'])
})

test('after a merge, more work makes another pull request at once', async () => {
  const [app] = await startTask('isolated', 'app')
  write(app!.workPath, { a: 'new\n' })
  await shipLinkedTask([app!], REQUEST)
  gh.merge(gh.pulls()[0]!.url)
  write(app!.workPath, { a: 'newer\n' })
  const { repos: results } = await shipLinkedTask([app!], REQUEST)
  expect(results).toMatchObject([{ outcome: 'shipped', pullRequestUrl: gh.pulls()[1]?.url }])
})

test('a checkout that is no repository any more is a failure, not an idle one', async () => {
  const [app] = await startTask('isolated', 'app')
  rmSync(app!.workPath, { recursive: true })
  write(app!.workPath, { a: 'x' })
  expect(await outcomes([app!], REQUEST)).toEqual(['app failed commit'])
})

const links = (name: string) => [{ name, url: `https://x/${name}` }]
test('the section of links is replaced, and what its author wrote stays', () => {
  const first = withLinkedPullRequests('Why\n', links('one'))
  expect(first).toBe(
    'Why\n\n<!-- vell-desktop:linked-pull-requests -->\n### Linked pull requests\n- one: https://x/one\n<!-- /vell-desktop:linked-pull-requests -->',
  )
  const second = withLinkedPullRequests(`${first}\nMore`, links('two'))
  expect(second).toBe(withLinkedPullRequests('Why\n\n\nMore', links('two')))
  expect(withLinkedPullRequests(second, [])).toBe('Why\n\n\nMore')

  const withoutEnd = first.replace(/\n<!-- \/.*/, '\nMine')
  const twice = withLinkedPullRequests(withLinkedPullRequests(withoutEnd, links('2')), links('3'))
  expect(twice.startsWith(`${withoutEnd}\n\n`)).toBe(true)
  expect(twice).not.toContain('- 2:')
  const endFirst = '<!-- /vell-desktop:linked-pull-requests --> Text'
  expect(withLinkedPullRequests(endFirst, links('1')).startsWith(endFirst)).toBe(true)
})
