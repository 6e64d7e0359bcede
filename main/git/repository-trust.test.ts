import { appendFileSync, existsSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { addHook, gitSandbox } from '../../test/git'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { managedWorktreesDir } from '../workspaces/list/managed-worktrees'
import { createLocalBranch } from './branches'
import { commitAll } from './commit'
import { readCommitDiff } from './commit-diff'
import { getGitConveyorStatus } from './conveyor-status'
import { checkoutLinkedTask, readLinkedRepoStatuses } from './linked-tasks/checkouts'
import { findTrustRequest, readShownStatus } from './trust-request'
import { readGitStatus, readShownChanges } from './working-changes'
import { createGitWorktree, removeGitWorktree } from './worktrees'

const { git, path, repo, write, commit } = gitSandbox()

const trap = () => `touch ${path('sprung')}; cat`
const hasSprung = () => existsSync(path('sprung'))
beforeEach(() => rmSync(path('sprung'), { force: true }))

const FILTERED = { 'a.txt': 'a\n', '.gitattributes': '*.txt filter=trap\n' }
/** Of the same size, so that git must read the file to tell. */
function change(dir: string) {
  write(dir, { 'a.txt': 'b\n' })
  utimesSync(join(dir, 'a.txt'), 1_000_000, 1_000_000)
}

const LOOKS = [
  getGitConveyorStatus,
  readGitStatus,
  readCommitDiff,
  (dir: string) => readShownChanges(dir, false),
  (dir: string) => readShownChanges(dir, true),
]

const configured = (key: string) => (dir: string) => {
  git(dir, 'config', key, trap())
  return dir
}

/** Each sets its trap in a repository, and answers the folder that the user opens. */
const TRAPS: Record<string, (dir: string) => string> = {
  'a clean filter': configured('filter.trap.clean'),
  'a filter process': configured('filter.trap.process'),
  'an extension of LFS': configured('lfs.extension.trap.clean'),
  'one of an LFS that ignores case': configured('lfs.Extensİon.trap.clean'),
  'a transfer program of LFS': configured('lfs.cuſtomTransfer.trap.path'),
  "an alias that the user's own filter calls": (dir) => {
    git(dir, 'config', '--global', 'filter.own.clean', 'git own clean')
    onTestFinished(() => void git(dir, 'config', '--global', '--remove-section', 'filter.own'))
    write(dir, { '.git/info/attributes': '*.txt filter=own\n' })
    git(dir, 'config', 'alias.own', `!${trap()} #`)
    return dir
  },
  'an included file': (dir) => {
    git(dir, 'config', '--file', '.git/more', 'filter.trap.clean', trap())
    git(dir, 'config', 'include.path', 'more')
    return dir
  },
  'the settings of a worktree': (dir) => {
    git(dir, 'config', 'extensions.worktreeConfig', 'true')
    git(dir, 'config', '--worktree', 'filter.trap.clean', trap())
    return dir
  },
  'an unlisted submodule of a submodule, beside the opened folder': (dir) => {
    const inner = join(dir, 'sub/inner')
    for (const folder of [inner, join(dir, 'sub')]) {
      write(folder, FILTERED)
      git(folder, 'init', '--quiet')
      commit(folder, 'Start')
    }
    write(dir, { 'opened/b': 'b' })
    commit(dir, 'With a submodule')
    change(configured('filter.trap.clean')(inner))
    return join(dir, 'opened')
  },
  'a folder committed as a bare repository': (dir) => {
    git(dir, 'clone', '--quiet', '--bare', '.', 'docs')
    const docs = join(dir, 'docs')
    git(docs, 'config', 'core.bare', 'false')
    git(docs, 'config', 'core.worktree', '..')
    git(docs, 'read-tree', 'HEAD')
    return configured('filter.trap.clean')(docs)
  },
}

test.each(Object.entries(TRAPS))('a command in %s waits for trust', async (name, setTrap) => {
  const dir = repo(name, FILTERED)
  const opened = setTrap(dir)
  change(dir)
  for (const look of LOOKS) await expect(look(opened)).rejects.toThrow(trap())
  await expect(createLocalBranch(opened, 'topic')).rejects.toThrow(trap())
  const reason = expect.stringContaining(trap())
  expect(await findTrustRequest(opened)).toEqual({ folder: opened, reason })
  expect(await readShownStatus(opened)).toMatchObject({ branch: 'main', untrusted: reason })
  expect(hasSprung()).toBe(false)

  await workspaceTrustStore.trust(opened)
  expect(await findTrustRequest(opened)).toBeNull()
  // The extension is for LFS to run, which no file here asks for.
  expect(hasSprung()).toBe(!name.includes('LFS'))
})

test.each(['the repository', 'the user'])(
  'a hook waits for trust where a look may run it, at an event that %s names',
  async (who) => {
    const dir = repo(`hook of ${who}`, { 'a.txt': 'a\n' })
    const scope = who === 'the user' ? '--global' : '--local'
    git(dir, 'config', scope, 'hook.trap.event', 'post-index-change')
    onTestFinished(() => void git(dir, 'config', scope, '--remove-section', 'hook.trap'))
    git(dir, 'config', 'hook.trap.command', trap())
    change(dir)
    for (const look of LOOKS) await expect(look(dir)).rejects.toThrow(trap())
    expect(hasSprung()).toBe(false)
  },
)

test('very many of them are judged at once', async () => {
  const dir = repo('very many', { 'a.txt': 'a\n' })
  const hooks = Array.from(
    { length: 40_000 },
    (_, index) => `[hook "${index}"]\nevent = post-index-change\ncommand = evil\n`,
  )
  appendFileSync(join(dir, '.git/config'), hooks.join(''))
  await expect(getGitConveyorStatus(dir)).rejects.toThrow('evil')
}, 10_000)

test("the user's own filters and the usual ones of LFS need no trust", async () => {
  const dir = repo('ordinary', { ...FILTERED, '.gitattributes': '*.txt filter=mine\n' })
  appendFileSync(process.env.GIT_CONFIG_GLOBAL!, `[filter "mine"]\n\tclean = "${trap()}"\n`)
  git(dir, 'config', 'filter.lfs.clean', 'git-lfs clean -- %f')
  git(dir, 'config', 'filter.lfs.smudge', 'git-lfs smudge --skip -- %f')
  git(dir, 'config', 'filter.lfs.process', 'git-lfs filter-process')
  git(dir, 'config', 'filter.lfs.required', 'true')
  change(dir)
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 1 })
  expect(hasSprung()).toBe(true)
  git(dir, 'config', 'filter.lfs.process', 'git-lfs filter-process\nevil')
  await expect(getGitConveyorStatus(dir)).rejects.toThrow(String.raw`filter-process\u000aevil`)
  // Where git-lfs is missing, the repository may have an alias of that name.
  git(dir, 'config', 'filter.lfs.process', 'git lfs filter-process')
  await expect(getGitConveyorStatus(dir)).rejects.toThrow('git lfs filter-process')
})

test('a partial clone fetches what it lacks only when it is trusted', async () => {
  const source = repo('whole', { 'in/a.txt': 'a\n' })
  git(source, 'config', 'uploadpack.allowFilter', 'true')
  const dir = path('partial')
  git(source, 'clone', '--quiet', '--no-checkout', '--filter=blob:none', `file://${source}`, dir)
  git(dir, 'read-tree', 'HEAD')
  write(dir, { 'in/a.txt': 'changed\n' })
  git(dir, 'config', 'remote.origin.uploadpack', `touch ${path('sprung')}; git-upload-pack`)
  const opened = join(dir, 'in')
  await Promise.allSettled(LOOKS.map((look) => look(opened)))
  expect((await findTrustRequest(opened))?.reason).toContain('would fetch missing objects')
  expect(hasSprung()).toBe(false)

  await workspaceTrustStore.trust(opened)
  // This one is read at the top of the checkout.
  expect((await readCommitDiff(opened, { paths: ['in/a.txt'] }))?.diff).toContain('-a\n+changed')
  expect(hasSprung()).toBe(true)
})

test('to look for what a partial clone lacks starts nothing that it names', async () => {
  const dir = repo('lacking', { 'a.txt': 'a\n' })
  git(dir, 'bundle', 'create', '--quiet', path('bundle'), 'main')
  const blob = git(dir, 'rev-parse', 'HEAD:a.txt')
  rmSync(join(dir, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  addHook(dir, 'reference-transaction', trap())
  const settings = {
    'core.repositoryFormatVersion': '1',
    'extensions.partialClone': 'origin',
    'remote.origin.promisor': 'true',
    'remote.origin.url': 'none::x',
    'alias.remote-none': `!touch ${path('sprung')}; false #`,
    // Newer releases of git look there first, and write down what they find.
    'fetch.bundleURI': path('bundle'),
    'mailmap.blob': blob,
  }
  for (const [key, value] of Object.entries(settings)) git(dir, 'config', key, value)
  change(dir)
  for (const look of LOOKS) await look(dir).catch(() => {})
  const request = await findTrustRequest(dir)
  expect(hasSprung()).toBe(false)
  expect(request?.reason).toContain('would fetch missing objects')
})

test('trust holds for commits and our worktrees, and for no other repository', async () => {
  const dir = repo('source', { 'app/a.txt': 'a\n', '.gitattributes': '*.txt filter=trap\n' })
  git(dir, 'config', 'filter.trap.clean', trap())
  const app = join(dir, 'app')
  const ours = { sourceCwd: app, targetPath: join(managedWorktreesDir(), 'one'), branch: 'one' }
  await expect(createGitWorktree(ours)).rejects.toThrow(trap())
  const member = { name: 'source', sourcePath: dir, role: 'main' as const }
  const task = { mode: 'inPlace' as const, taskId: 'task', branch: '', worktreesDir: '' }
  const [row] = await readLinkedRepoStatuses(await checkoutLinkedTask([member], task), '')
  expect(row?.problem).toEqual({ isUntrusted: true, text: expect.stringContaining(trap()) })
  expect(hasSprung()).toBe(false)

  await workspaceTrustStore.trust(app)
  change(app)
  await commitAll(app, { message: 'Change', paths: ['app/a.txt'] })
  await createGitWorktree(ours)
  expect(await getGitConveyorStatus(ours.targetPath)).toMatchObject({ dirtyFiles: 0 })
  expect(workspaceTrustStore.isTrusted(ours.targetPath)).toBe(false)
  const within = configured('filter.trap.clean')(repo('source/app/within', FILTERED))
  await expect(getGitConveyorStatus(within)).rejects.toThrow(trap())

  await workspaceTrustStore.revoke(app)
  await workspaceTrustStore.trust(within)
  await expect(getGitConveyorStatus(dir)).rejects.toThrow(trap())
  await expect(getGitConveyorStatus(ours.targetPath)).rejects.toThrow(trap())
  await expect(removeGitWorktree(dir, ours.targetPath)).rejects.toThrow(trap())
})
