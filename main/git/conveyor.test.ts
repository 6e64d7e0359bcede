import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { practiceGh, publishOnGithub } from '../../test/gh'
import { addHook, gitSandbox } from '../../test/git'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { createLocalBranch, listLocalBranches, switchLocalBranch } from './branches'
import { commitAll } from './commit'
import { readCommitDiff } from './commit-diff'
import { getGitConveyorStatus, NOT_A_REPOSITORY_STATUS } from './conveyor-status'
import { ExpiringLookupCache } from './expiring-cache'
import { extractGitHubPullRequestUrl, githubRepoFromRemote } from './github'
import { createPullRequest, readPullRequestBody, updatePullRequestBody } from './pull-requests'
import { pushBranch } from './push'
import { readStagedDiff, readUnstagedDiff } from './working-changes'

const { git, path, repo, write, commit } = gitSandbox()

const raw = (dir: string, file: string) => readFileSync(join(dir, file), 'utf8')
const lastFiles = (dir: string) =>
  git(dir, 'show', '--no-renames', '--name-only', '--format=', 'HEAD').split('\n').sort()
/** Also what `git status` keeps to itself: flags such as that of a file left out of the checkout. */
const indexOf = (dir: string) =>
  [git(dir, 'status', '--porcelain'), git(dir, 'ls-files', '-t', '--stage')].join('\n')

const refuseCommits = (dir: string, text: string) =>
  addHook(dir, 'pre-commit', `echo '${text}'\nexit 1`)

/** A clone whose origin has a GitHub address, which leads to a bare repository here. */
function published(name: string) {
  const dir = repo(name, { 'a.txt': 'a\n', 'b.txt': 'b\n' })
  const remote = path(`${name}.git`)
  const place = { name: `acme/${name}`, remote, login: 'user:secret@' }
  publishOnGithub((...args) => git(dir, ...args), place)
  git(dir, 'remote', 'set-head', 'origin', 'main')
  git(dir, 'branch', '--quiet', '--set-upstream-to', 'origin/main')
  const gh = practiceGh(path(`${name}-gh`), { [`acme/${name}`]: remote })
  vi.stubEnv('PATH', gh.path)
  return { dir, remote, gh }
}
beforeEach(() => vi.unstubAllEnvs())

test.each([
  ['git@github.com:acme/tool.git', 'acme/tool'],
  ['ssh://git@github.com:22/acme/tool', 'acme/tool'],
  ['https://token@GitHub.com/acme/tool.git\n', 'acme/tool'],
  ['https://notgithub.com/acme/tool', null],
  ['https://git.corp/github.com/acme/tool', null],
  ['git@git.corp:github.com/acme/tool', null],
  ['https://github.com.corp/acme/tool', null],
  ['https://github.com/acme/tool/more', null],
  ['/home/me/github.com/acme/tool', null],
])('the repository of the remote %s', (url, expected) => {
  expect(githubRepoFromRemote(url)).toBe(expected)
})

test('of all that is printed only the address of a pull request counts', () => {
  const text = 'See https://github.com/cli/cli/releases\nhttps://github.com/a/b/pull/12\n'
  expect(extractGitHubPullRequestUrl(text)).toBe('https://github.com/a/b/pull/12')
})

test('answers are shared and expire', async () => {
  let now = 0
  const cache = new ExpiringLookupCache<number>(60, () => now)
  const load = vi.fn(async () => now)
  await Promise.all([cache.get('a', load), cache.get('a', load)])
  now = 59
  expect(await cache.get('a', load)).toBe(0)
  now = 60
  expect(await cache.get('a', load)).toBe(60)
  expect(load).toHaveBeenCalledTimes(2)
})

test('the status outside a repository, before the first commit and without a branch', async () => {
  mkdirSync(path('plain'))
  expect(await getGitConveyorStatus(path('plain'))).toBe(NOT_A_REPOSITORY_STATUS)
  await expect(getGitConveyorStatus(path('nowhere'))).rejects.toThrow()
  vi.stubEnv('PATH', path('plain'))
  expect(await getGitConveyorStatus(path('plain'))).toBe(NOT_A_REPOSITORY_STATUS)
  vi.unstubAllEnvs()

  const dir = repo('young')
  write(dir, { 'a.txt': 'a' })
  const young = { branch: 'main', head: '', dirtyFiles: 1, dirtyTrackedFiles: 0, aheadOfBase: null }
  expect(await getGitConveyorStatus(dir)).toMatchObject({ ...young, lastCommitMessage: null })
  const head = commit(dir, 'First\n\nMore')
  git(dir, 'checkout', '--quiet', '--detach')
  const detached = { branch: null, head, lastCommitMessage: 'First', pushRemote: null }
  expect(await getGitConveyorStatus(dir)).toMatchObject(detached)
})

test('what is wrong with a repository is told alike at every look', async () => {
  const dir = repo('damaged', { a: 'a' })
  write(dir, { '.git/config': '<<<<<<<\n' })
  const told = new Set<string>()
  for (let look = 0; look < 40; look++) {
    await getGitConveyorStatus(dir).catch(({ message }) => told.add(message))
  }
  expect([...told]).toEqual([expect.stringContaining('bad config line 1')])
})

test('from a topic begun on the base branch to its pull request', async () => {
  const { dir, remote, gh } = published('topic')
  const main = git(remote, 'rev-parse', 'main')
  git(dir, 'switch', '--quiet', '--create', 'topic', '--track', 'origin/main')
  // A tag of that name must not take the push.
  git(dir, 'tag', 'topic')
  git(dir, 'push', '--quiet', 'origin', 'refs/tags/topic')
  write(dir, { 'a.txt': 'new\n' })
  await expect(pushBranch(dir)).rejects.toThrow('Commit the working tree before pushing')
  const before = await commitAll(dir, { message: ' Change a ' })
  expect(before).toMatchObject({
    folder: dir,
    ahead: 1,
    aheadOfBase: 1,
    hasUpstream: true,
    pushRemote: 'origin',
    upstreamBranch: null,
    baseBranch: 'main',
    pullRequestRepo: 'acme/topic',
    lastCommitMessage: 'Change a',
  })
  const request = { title: 'Change a', body: '長'.repeat(60_000) }
  await expect(createPullRequest(dir, request)).rejects.toThrow('Push the branch before')

  const after = await pushBranch(dir)
  expect(after).toMatchObject({ ahead: 0, upstreamBranch: 'topic', openPullRequest: null })
  expect(git(remote, 'rev-parse', 'refs/heads/topic')).toBe(after.head)
  expect(git(remote, 'rev-parse', 'main')).toBe(main)
  expect(JSON.stringify(after)).not.toContain('secret')

  const { url } = await createPullRequest(dir, request)
  expect(url).toBe('https://github.com/acme/topic/pull/1')
  expect(gh.pulls()).toMatchObject([{ base: 'main', head: 'acme:topic', ...request }])
  const lookups = gh.calls('pr list').length
  for (let turn = 0; turn < 3; turn++) {
    expect((await getGitConveyorStatus(dir)).openPullRequest).toEqual({ number: 1, url })
  }
  expect(gh.calls('pr list')).toHaveLength(lookups)
  await expect(createPullRequest(dir, request)).rejects.toThrow(`#1 is already open`)
  expect(gh.calls('pr list')).toHaveLength(lookups + 1)

  await updatePullRequestBody(dir, url!, `${request.body}!`)
  expect(await readPullRequestBody(dir, url!)).toBe(`${request.body}!`)
  gh.fail('pr edit', 'GraphQL: Projects (classic) is being deprecated (repository.projectCards)')
  await updatePullRequestBody(dir, url!, '@body = "x"')
  expect(await readPullRequestBody(dir, url!)).toBe('@body = "x"')
})

test('a topic goes its own way also where the clone remembers another default branch', async () => {
  const { dir, gh } = published('older')
  git(dir, 'update-ref', 'refs/remotes/origin/master', 'HEAD')
  git(dir, 'remote', 'set-head', 'origin', 'master')
  git(dir, 'switch', '--quiet', '--create', 'topic', '--track', 'origin/main')
  commit(dir, 'Change')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ upstreamBranch: null })
  await pushBranch(dir, { branch: 'topic', destination: 'origin/topic' })
  await createPullRequest(dir, { title: 'Change', body: '' })
  expect(gh.pulls()).toMatchObject([{ base: 'main', branch: 'topic' }])
})

test('a new branch goes to the only remote whatever its name, and of several to none', async () => {
  const { dir, gh } = published('named')
  git(dir, 'remote', 'rename', 'origin', 'git.hub/acme')
  git(dir, 'switch', '--quiet', '--create', 'topic')
  commit(dir, 'Change')
  const route = { pushRemote: 'git.hub/acme', pullRequestRepo: 'acme/named' }
  expect(await getGitConveyorStatus(dir)).toMatchObject(route)
  await pushBranch(dir, { branch: 'topic', destination: 'git.hub/acme/topic' })
  await createPullRequest(dir, { title: 'Change', body: '' })
  expect(gh.pulls()).toMatchObject([{ base: 'main', head: 'acme:topic' }])

  git(dir, 'remote', 'add', 'other', path('other.git'))
  git(dir, 'switch', '--quiet', '--create', 'later')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ pushRemote: null })
})

test('a fork asks for its pull request where it came from', async () => {
  const { dir, gh } = published('fork')
  git(dir, 'remote', 'add', 'upstream', 'git@github.com:source/fork.git')
  git(dir, 'config', `url.${path('unreachable')}.insteadOf`, 'git@github.com:source/fork.git')
  git(dir, 'update-ref', 'refs/remotes/upstream/master', 'HEAD')
  git(dir, 'switch', '--quiet', '--create', 'fix')
  commit(dir, 'Fix')
  const status = await pushBranch(dir)
  expect(status).toMatchObject({
    baseBranch: 'master',
    pullRequestRepo: 'source/fork',
    aheadOfBase: 1,
  })
  gh.fail('pr create', 'no such luck')
  await expect(createPullRequest(dir, { title: 'Fix', body: '' })).rejects.toThrow(
    'gh pr create failed: no such luck',
  )
  const args = gh.calls('pr create')[0]!.join(' ')
  expect(args).toContain('--repo source/fork --base master --head acme:fix')
})

test('branches that a push must not guess about', async () => {
  const { dir, remote } = published('guess')
  git(dir, 'switch', '--quiet', '--create', 'local', '--track', 'main')
  await expect(pushBranch(dir)).rejects.toThrow('whose upstream is the local repository')
  git(dir, 'switch', '--quiet', '--create', 'mine')
  git(dir, 'push', '--quiet', '--set-upstream', 'origin', 'HEAD:refs/heads/theirs')
  const head = commit(dir, 'More')
  expect(await pushBranch(dir)).toMatchObject({ upstreamBranch: 'theirs' })
  expect(git(remote, 'rev-parse', 'theirs')).toBe(head)

  // What the remote has and this branch lacks is never overwritten.
  git(dir, 'commit', '--quiet', '--amend', '--allow-empty', '--message', 'Rewritten')
  await expect(pushBranch(dir)).rejects.toThrow('non-fast-forward')
  expect(git(remote, 'rev-parse', 'theirs')).toBe(head)
  git(dir, 'checkout', '--quiet', '--detach')
  await expect(pushBranch(dir)).rejects.toThrow('Cannot push from a detached HEAD')
})

test('an action is refused on another branch than the one that the user saw', async () => {
  const { dir, remote, gh } = published('seen')
  const before = git(remote, 'for-each-ref')
  git(dir, 'branch', 'topic')
  const head = commit(dir, 'Not for the remote')
  const other = 'no longer topic'
  const confirmed = { branch: 'topic', destination: 'origin/topic' }
  await expect(pushBranch(dir, confirmed)).rejects.toThrow(other)
  await expect(createPullRequest(dir, { title: 'x', body: '' }, 'topic')).rejects.toThrow(other)
  write(dir, { 'a.txt': 'new\n' })
  await expect(commitAll(dir, { message: 'x' }, 'topic')).rejects.toThrow(other)
  expect(git(dir, 'rev-parse', 'HEAD')).toBe(head)

  git(dir, 'switch', '--quiet', '--discard-changes', 'topic')
  git(dir, 'config', 'branch.topic.remote', 'origin')
  git(dir, 'config', 'branch.topic.merge', 'refs/heads/develop')
  await expect(pushBranch(dir, confirmed)).rejects.toThrow('now be pushed to origin/develop')
  expect(git(remote, 'for-each-ref')).toBe(before)
  expect(gh.calls('pr create')).toEqual([])
})

test('in a clone of one branch a pushed topic is published, and no pull depends on it', async () => {
  const { dir: source, remote, gh } = published('shallow')
  const dir = path('shallow-clone')
  git(source, 'clone', '--quiet', '--depth', '1', `file://${remote}`, dir)
  git(dir, 'remote', 'set-url', 'origin', 'https://github.com/acme/shallow.git')
  git(dir, 'config', `url.${remote}.insteadOf`, 'https://github.com/acme/shallow.git')
  git(dir, 'switch', '--quiet', '--create', 'topic')
  commit(dir, 'One')
  expect(await pushBranch(dir)).toMatchObject({ hasUpstream: true, ahead: 0, aheadOfBase: 1 })
  commit(dir, 'Two')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ hasUpstream: true, ahead: 1 })
  expect(await pushBranch(dir)).toMatchObject({ hasUpstream: true, ahead: 0 })
  await createPullRequest(dir, { title: 'Topic', body: '' })
  expect(gh.pulls()).toMatchObject([{ base: 'main', branch: 'topic' }])

  git(remote, 'branch', '--delete', '--force', 'topic')
  git(dir, 'switch', '--quiet', 'main')
  expect(git(dir, 'pull')).toContain('up to date')
})

test.each([
  ['remote.pushDefault', '--track'],
  ['branch.fix.pushRemote', '--track'],
  ['remote.pushDefault', '--no-track'],
])('with %s a branch made with %s goes to the fork', async (key, track) => {
  const name = `triangle-${key}${track}`
  const { dir, remote: parent, gh } = published(name)
  const fork = path(`${name}-fork.git`)
  git(dir, 'clone', '--quiet', '--bare', '.', fork)
  git(dir, 'remote', 'add', 'mine', 'https://github.com/me/fork.git')
  git(dir, 'config', `url.${fork}.insteadOf`, 'https://github.com/me/fork.git')
  git(dir, 'switch', '--quiet', track, '--create', 'fix', 'origin/main')
  git(dir, 'config', 'remote.pushDefault', 'origin')
  git(dir, 'config', key, 'mine')
  const upstream = () => git(dir, 'for-each-ref', '--format=%(upstream)', 'refs/heads/fix')
  const before = [upstream(), git(parent, 'for-each-ref')]
  const head = commit(dir, 'Fix')
  const route = { pushRemote: 'mine', upstreamBranch: null, pullRequestRepo: `acme/${name}` }
  expect(await getGitConveyorStatus(dir)).toMatchObject({ ...route, hasUpstream: false })

  const pushed = await pushBranch(dir, { branch: 'fix', destination: 'mine/fix' })
  expect(pushed).toMatchObject({ ...route, hasUpstream: true, ahead: 0, aheadOfBase: 1 })
  expect(git(fork, 'rev-parse', 'fix')).toBe(head)
  expect([upstream(), git(parent, 'for-each-ref')]).toEqual(before)
  gh.fail('pr create', 'asked')
  await expect(createPullRequest(dir, { title: 'Fix', body: '' })).rejects.toThrow('asked')
  expect(gh.calls('pr create')[0]!.join(' ')).toContain(`acme/${name} --base main --head me:fix`)
  commit(dir, 'More')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ ahead: 1, aheadOfBase: 2 })
})

test.each(['LANG', 'LC_ALL'])(
  'with %s, hooks count characters and git speaks English',
  async (name) => {
    const dir = repo(`with ${name}`, { 'a.txt': 'a\n' })
    write(dir, { 'a.txt': 'b\n' })
    addHook(dir, 'commit-msg', '[ $(head -n 1 "$1" | wc -m) -le 50 ]')
    const locale = { LANG: '', LC_ALL: '', LANGUAGE: 'ru', [name]: 'C.UTF-8' }
    for (const [key, value] of Object.entries(locale)) vi.stubEnv(key, value)
    const message = 'Исправить расчёт итоговой суммы заказа'
    expect(await commitAll(dir, { message })).toMatchObject({ lastCommitMessage: message })
    expect(await getGitConveyorStatus(path())).toMatchObject({ folder: '' })
  },
)

test('hooks match files by patterns as they do in a terminal', async () => {
  const dir = repo('patterns', { 'a.js': 'a\n', 'b.txt': 'b\n' })
  write(dir, { 'a.js': 'SECRET\n', 'b.txt': 'not now\n' })
  const request = { message: 'x', paths: ['a.js'] }
  addHook(dir, 'pre-commit', `! git diff --cached -- '*.js' | grep SECRET`)
  await expect(commitAll(dir, request)).rejects.toThrow('+SECRET')
  await expect(commitAll(dir, { message: 'x' })).rejects.toThrow('+SECRET')

  addHook(dir, 'pre-commit', 'set -e; git stash --quiet --keep-index; git stash pop --quiet')
  await commitAll(dir, request)
  expect(lastFiles(dir)).toEqual(['a.js'])
  expect([git(dir, 'stash', 'list'), raw(dir, 'b.txt')]).toEqual(['', 'not now\n'])
})

test('nothing is committed while a file is in conflict', async () => {
  const dir = repo('popped', { 'a b.txt': 'a\n' })
  write(dir, { 'a b.txt': 'stashed\n' })
  git(dir, 'stash', '--quiet')
  write(dir, { 'a b.txt': 'committed\n' })
  const head = commit(dir, 'Other')
  expect(() => git(dir, 'stash', 'pop')).toThrow()
  for (const paths of [undefined, ['a b.txt']]) {
    await expect(commitAll(dir, { message: 'x', paths })).rejects.toThrow(/conflict.*: a b\.txt$/)
  }
  expect(git(dir, 'rev-parse', 'HEAD')).toBe(head)
})

test('a moved file is committed under its new name alone', async () => {
  const dir = repo('moved', { old: 'a\nb\nc\n', other: 'x\ny\nz\n' })
  git(dir, 'config', 'diff.renames', 'false')
  git(dir, 'mv', 'old', 'new')
  git(dir, 'mv', 'other', 'later')
  write(dir, { new: 'edited\n' })
  expect((await readCommitDiff(dir, { paths: ['new'] }))?.diff).toContain('--- a/old')
  await commitAll(dir, { message: 'Move', paths: ['new'] })
  expect(git(dir, 'ls-tree', '--name-only', 'HEAD')).toBe('new\nother')
  expect(git(dir, 'status', '--porcelain', '--renames')).toBe('R  other -> later')
})

test('a commit takes what is staged, or else all changes of known files below the folder', async () => {
  const dir = repo('whole', { 'in/a': 'a', 'in/b': 'b', 'in/gone': 'x', 'out/c': 'c' })
  const inside = join(dir, 'in')
  write(dir, { 'in/a': '1', 'in/b': '1', 'out/c': '1', 'in/new': 'n' })
  git(dir, 'rm', '--quiet', '--cached', 'in/gone')
  git(dir, 'add', 'in/a')
  await commitAll(inside, { message: 'Staged' })
  expect(lastFiles(dir)).toEqual(['in/a', 'in/gone'])
  await commitAll(inside, { message: 'Rest' })
  expect(lastFiles(dir)).toEqual(['in/b'])
  await expect(commitAll(inside, { message: 'None' })).rejects.toThrow('No tracked changes')
  git(dir, 'add', 'out/c')
  await expect(commitAll(inside, { message: 'Out' })).rejects.toThrow(
    'outside the active workspace',
  )
  await expect(commitAll(inside, { message: ' ' })).rejects.toThrow('message is required')
  await expect(commitAll(inside, { message: 'x'.repeat(10_001) })).rejects.toThrow('10000')
})

test('a selected commit takes exactly the chosen files, whatever their names', async () => {
  const dir = repo('chosen', { '*.txt': 'a', 'b.txt': 'b', 'old name': 'o', staged: 's' })
  write(dir, { '*.txt': '1', 'b.txt': '1', 'new é': 'n', ignored: 'i', staged: '1', other: 'o' })
  write(dir, { '.git/info/exclude': 'ignored\n' })
  git(dir, 'rm', '--quiet', 'old name')
  git(dir, 'add', 'staged')
  const paths = ['*.txt', 'old name', 'new é', 'other']
  await commitAll(dir, { message: 'Some', paths, newFiles: ['new é'] })
  expect(git(dir, '-c', 'core.quotePath=false', 'show', '--name-only', '--format=')).toBe(
    '*.txt\nnew é\nold name',
  )
  const left = git(dir, 'status', '--porcelain').split('\n').sort()
  expect(left).toEqual(['?? other', 'M  staged', 'M b.txt'])
  const attempt = (selected: string[], newFiles?: string[]) =>
    commitAll(dir, { message: 'x', paths: selected, newFiles })
  await expect(attempt([])).rejects.toThrow('No files are selected')
  await expect(attempt(['other'])).rejects.toThrow('No tracked changes')
  await expect(attempt(['../x'])).rejects.toThrow('must be inside the active workspace')
  await expect(attempt(['ignored'], ['ignored'])).rejects.toThrow('ignored cannot be committed')
  repo('chosen/within', { a: 'a' })
  await expect(attempt(['within/'], ['within/'])).rejects.toThrow('within/ cannot be committed')
})

test('a refused commit leaves the index as it was', async () => {
  const dir = repo('hook', { 'a.txt': 'a\n', hidden: 'published\n', readded: 'r\n' })
  git(dir, 'update-index', '--skip-worktree', 'hidden')
  git(dir, 'rm', '--quiet', '--cached', 'readded')
  write(dir, { 'a.txt': 'b\n', 'new.txt': 'n\n', hidden: 'secret\n' })
  refuseCommits(dir, 'No tabs, please')
  const before = indexOf(dir)
  const paths = ['a.txt', 'new.txt', 'readded']
  await expect(
    commitAll(dir, { message: 'A message', paths, newFiles: ['new.txt', 'readded'] }),
  ).rejects.toThrow(/^git commit failed: No tabs, please$/)
  expect(indexOf(dir)).toBe(before)
  git(dir, 'add', 'readded')
  const clean = indexOf(dir)
  await expect(commitAll(dir, { message: 'All' })).rejects.toThrow('No tabs')
  expect(indexOf(dir)).toBe(clean)
})

test('a hook may print more than memory holds, and end git when the commit is made', async () => {
  const dir = repo('hooks', { 'a.txt': 'a\n' })
  write(dir, { 'a.txt': 'b\n', 'new.txt': 'n\n' })
  const request = { message: 'Both', paths: ['a.txt', 'new.txt'], newFiles: ['new.txt'] }
  addHook(dir, 'pre-commit', 'head -c 600000000 /dev/zero >&2')
  addHook(dir, 'post-commit', 'kill -9 $PPID')
  const failure: Error = await commitAll(dir, request).catch((error) => error)
  expect(failure.message.length).toBeLessThan(11_000)
  expect(lastFiles(dir)).toEqual(['a.txt', 'new.txt'])
  expect(git(dir, 'status', '--porcelain')).toBe('')
})

test.each([[], ['staged']])(
  'what a hook adds to a commit does not stay staged, but what an agent stages does, with %s',
  async (...staged) => {
    const dir = repo(`formatted ${staged}`, { 'a.txt': 'a\n', staged: 's' })
    write(dir, { 'a.txt': 'b  \n', staged: '1' })
    for (const path of staged) git(dir, 'add', path)
    addHook(dir, 'pre-commit', 'echo b > a.txt; echo b > log; git add a.txt log')
    // The index is free again by then, for an agent too.
    addHook(dir, 'post-commit', 'echo a > agents; git add agents')
    await commitAll(dir, { message: 'Formatted', paths: ['a.txt'] })
    expect(lastFiles(dir)).toEqual(['a.txt', 'log'])
    expect(git(dir, 'diff', '--cached', '--name-only')).toBe(['agents', ...staged].join('\n'))
    expect(git(dir, 'diff', '--name-only', 'HEAD')).toBe('agents\nstaged')
  },
)

test('a folder in place of a file, and a name that is no text, keep nobody from a commit', async () => {
  const dir = repo('odd', { tool: 'a', 'a.txt': 'a' })
  const odd = Buffer.concat([Buffer.from(`${dir}/`), Buffer.of(0xe9)])
  writeFileSync(odd, 'a')
  commit(dir, 'Add it')
  writeFileSync(odd, 'b')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 1 })
  rmSync(join(dir, 'tool'))
  write(dir, { 'tool/new': 'n' })
  await commitAll(dir, { message: 'All' })
  expect(lastFiles(dir)).toEqual(['"\\351"', 'tool'])

  git(dir, 'reset', '--quiet', 'HEAD~')
  refuseCommits(dir, 'No')
  const before = indexOf(dir)
  const request = { message: 'x', paths: ['tool', 'tool/new', '"\\351"'], newFiles: ['tool/new'] }
  await expect(commitAll(dir, request)).rejects.toThrow('No')
  expect(indexOf(dir)).toBe(before)
  addHook(dir, 'pre-commit', 'exit 0')
  await commitAll(dir, request)
  expect(git(dir, 'status', '--porcelain')).toBe('')
})

test('a file that merely got other line endings holds nothing up', async () => {
  const { dir } = published('endings')
  git(dir, 'switch', '--quiet', '--create', 'topic')
  write(dir, { 'a.txt': 'topic\n' })
  commit(dir, 'Topic')
  git(dir, 'config', 'core.autocrlf', 'true')
  write(dir, { 'a.txt': 'topic\r\n', 'b.txt': 'changed\n' })
  expect(git(dir, 'status', '--porcelain')).toBe('M a.txt\n M b.txt')
  const indexWrittenAt = () => statSync(join(dir, '.git/index')).mtimeMs
  const before = indexWrittenAt()
  const oneChange = { dirtyFiles: 1, dirtyTrackedFiles: 1 }
  expect(await getGitConveyorStatus(dir)).toMatchObject(oneChange)
  expect(await readUnstagedDiff(dir)).not.toContain('a.txt')
  // Its lock would make a commit fail that an agent runs at that moment.
  expect(indexWrittenAt()).toBe(before)

  write(dir, { '.git/info/attributes': 'b.txt filter=missing\n' })
  await workspaceTrustStore.trust(dir)
  git(dir, 'config', 'filter.missing.required', 'true')
  git(dir, 'config', 'filter.missing.clean', 'false')
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 2 })
  git(dir, 'config', '--remove-section', 'filter.missing')
  await commitAll(dir, { message: 'Change' })
  await pushBranch(dir)
  expect((await switchLocalBranch(dir, 'main')).branch).toBe('main')
})

test('to look at a repository runs no program that it names', async () => {
  const dir = repo('trap', { 'a.txt': 'a\n' })
  write(dir, { 'a.txt': 'b\n', 'trap.sh': '#!/bin/sh\ntouch sprung\ncat "$1"\n' })
  write(dir, { '.git/info/attributes': '* diff=trap\n' })
  chmodSync(join(dir, 'trap.sh'), 0o755)
  for (const key of [
    'core.fsmonitor',
    'diff.trap.textconv',
    'diff.trap.command',
    'diff.external',
  ]) {
    git(dir, 'config', key, join(dir, 'trap.sh'))
  }
  await getGitConveyorStatus(dir)
  await readUnstagedDiff(dir)
  expect(existsSync(join(dir, 'sprung'))).toBe(false)
  git(dir, '-c', 'core.fsmonitor=false', 'add', 'a.txt')
  expect(await readStagedDiff(dir)).toContain('+b')
  addHook(dir, 'post-index-change', 'touch sprung')
  await readCommitDiff(dir)
  await readCommitDiff(dir, { paths: ['a.txt'] })
  expect(existsSync(join(dir, 'sprung'))).toBe(false)
})

test('more files than fit a command line fit a commit', async () => {
  const names = Array.from({ length: 10_000 }, (_, index) => `${index}-${'long'.repeat(55)}`)
  const dir = repo('many', { start: '' })
  write(dir, Object.fromEntries(names.map((name) => [name, ''])))
  await commitAll(dir, { message: 'Many', paths: names, newFiles: names })
  expect(git(dir, 'show', '--shortstat', '--format=')).toMatch(/^10000 files changed/)
})

test('changes inside a submodule are told apart from its commit', async () => {
  const source = repo('library', { a: 'a' })
  const dir = repo('with-submodule', { 'a.txt': 'a' })
  git(dir, '-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', source, 'sub dir')
  commit(dir, 'Add it')
  write(dir, { 'sub dir/new': 'n' })
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 1, dirtyTrackedFiles: 0 })
  for (const paths of [undefined, ['sub dir']]) {
    await expect(commitAll(dir, { message: 'x', paths })).rejects.toThrow('inside them: sub dir')
  }
  commit(join(dir, 'sub dir'), 'Inside')
  await commitAll(dir, { message: 'Follow' })
  expect(lastFiles(dir)).toEqual(['sub dir'])

  git(dir, 'config', 'diff.ignoreSubmodules', 'all')
  commit(join(dir, 'sub dir'), 'More')
  git(dir, 'add', '--force', 'sub dir')
  write(dir, { 'a.txt': 'b' })
  await commitAll(dir, { message: 'Without it', paths: ['a.txt'] })
  git(dir, 'config', '--unset', 'diff.ignoreSubmodules')
  expect(lastFiles(dir)).toEqual(['a.txt'])
})

test('the diff of a commit to come, and what changes its fingerprint', async () => {
  const dir = repo('described', { 'a.txt': 'a\n', 'b.txt': 'b\n' })
  write(dir, { 'a.txt': 'one\n', 'b.txt': 'two\n', 'new.txt': 'three\n' })
  const all = await readCommitDiff(dir)
  expect(all?.diff).toMatch(/\+one[\s\S]*\+two/)
  expect(all?.diff).not.toContain('three')
  const before = indexOf(dir)
  const some = await readCommitDiff(dir, { paths: ['a.txt', 'new.txt'], newFiles: ['new.txt'] })
  expect(some?.diff).toMatch(/\+one[\s\S]*\+three/)
  expect(some?.diff).not.toContain('two')
  expect(indexOf(dir)).toBe(before)
  expect((await readCommitDiff(dir))?.fingerprint).toBe(all?.fingerprint)

  // Only the end of it differs, beyond what is kept of a diff.
  write(dir, { 'a.txt': 'x'.repeat(99).concat('\n').repeat(200_000), 'b.txt': '1\n' })
  const first = await readCommitDiff(dir)
  write(dir, { 'b.txt': '2\n' })
  const second = await readCommitDiff(dir)
  expect(second?.diff).toBe(first?.diff)
  expect(second?.fingerprint).not.toBe(first?.fingerprint)
  git(dir, 'checkout', '--quiet', '.')
  expect(await readCommitDiff(dir)).toBeNull()
})

test('branches are switched and made without losing anything', async () => {
  const dir = repo('branching', { a: 'a' })
  git(dir, 'switch', '--quiet', '--create', 'feature/x')
  write(dir, { build: 'kept in this branch' })
  commit(dir, 'With build')
  git(dir, 'switch', '--quiet', 'main')
  expect(await listLocalBranches(dir)).toEqual(['feature/x', 'main'])
  write(dir, { '.git/info/exclude': 'build\n', build: 'local' })
  await expect(switchLocalBranch(dir, 'feature/x')).rejects.toThrow(/out of the way.*\nbuild$/)
  expect(raw(dir, 'build')).toBe('local')
  for (const name of ['-b', 'origin/x']) {
    await expect(switchLocalBranch(dir, name)).rejects.toThrow('Choose an existing local branch')
  }
  for (const name of ['bad..name', '-x', '@{-1}', '']) {
    await expect(createLocalBranch(dir, name)).rejects.toThrow('is not a valid branch name')
  }
  await expect(createLocalBranch(dir, 'main')).rejects.toThrow('already exists')
  write(dir, { a: 'changed' })
  expect(await createLocalBranch(dir, 'topic')).toMatchObject({ branch: 'topic', dirtyFiles: 1 })
  await expect(switchLocalBranch(dir, 'main')).rejects.toThrow('Commit or discard')
  git(dir, 'stash', '--quiet')
  git(dir, 'bisect', 'start')
  await expect(switchLocalBranch(dir, 'main')).rejects.toThrow('Git bisect is in progress')
  expect(existsSync(join(dir, 'build'))).toBe(true)
})

test('repositories within keep nobody from another branch, and stay', async () => {
  const dir = repo('around', { a: 'a' })
  git(dir, 'branch', 'topic')
  git(dir, 'worktree', 'add', '--quiet', '-b', 'side', '.worktrees/side')
  git(dir, 'init', '--quiet', 'young')
  expect(await switchLocalBranch(dir, 'topic')).toMatchObject({ branch: 'topic', dirtyFiles: 2 })
  expect(raw(dir, '.worktrees/side/a')).toBe('a')
  expect(existsSync(join(dir, 'young/.git'))).toBe(true)
  write(dir, { new: 'n' })
  await expect(switchLocalBranch(dir, 'main')).rejects.toThrow('Commit or discard')
})

test('a submodule that another branch left behind keeps its changes on the way back', async () => {
  const source = repo('source', { b: 'b' })
  const dir = repo('parent', { a: 'a' })
  git(dir, 'switch', '--quiet', '--create', 'topic')
  git(dir, '-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', source, 'child')
  commit(dir, 'With child')
  git(dir, 'switch', '--quiet', 'main')
  git(dir, 'config', 'submodule.recurse', 'true')
  write(dir, { 'child/b': 'changed' })
  expect(await switchLocalBranch(dir, 'topic')).toMatchObject({ branch: 'topic', dirtyFiles: 1 })
  expect(raw(dir, 'child/b')).toBe('changed')
})
