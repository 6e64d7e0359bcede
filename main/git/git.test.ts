import { mkdirSync, type WatchListener, type WatchOptions, writeFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { ensureGitOnPath, findGitExecutable } from './find-git'
import { watchGitHead } from './head-watch'
import { inspectGitRepository } from './repository'
import {
  changeWithGit,
  describeGitFailure,
  execGit,
  GitCommandError,
  isGitUnavailableError,
  isMissingRepositoryError,
  runGit,
} from './run-git'
import {
  createGitWorktree,
  deleteMergedBranch,
  listGitWorktrees,
  parseGitWorktrees,
  removeGitWorktree,
  slugifyWorktreePart,
  worktreeBranchName,
  worktreeTargetPath,
} from './worktrees'

/** Imitates Windows, which reports a watched folder that is gone by its full path, without end. */
const windowsWatch = vi.hoisted(() => ({ isOn: false }))
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  const watch = (folder: string, options: WatchOptions, listener: WatchListener<string>) => {
    let repeats: NodeJS.Timeout | undefined
    const watcher = fs.watch(folder, options, (event, name) => {
      if (!windowsWatch.isOn || fs.existsSync(folder)) return listener(event, name)
      repeats ??= setInterval(() => listener('rename', folder), 20)
    })
    return watcher.on('close', () => clearInterval(repeats))
  }
  return { ...fs, watch }
})

const { git, path, repo, write, commit } = gitSandbox()

test('a failed run carries what git said', async () => {
  const dir = repo('failing')
  const error = await runGit(['switch', 'nowhere'], dir).catch((reason) => reason)
  expect(error).toBeInstanceOf(GitCommandError)
  expect(error).toMatchObject({ args: ['switch', 'nowhere'], exitCode: 128, stdout: '' })
  expect(error.message).toBe('git switch nowhere failed: fatal: invalid reference: nowhere')
  expect(isMissingRepositoryError(error)).toBe(false)
})

test.each([
  ['out', ' err\n', 'git x -y failed: err'],
  ['out\n', '', 'git x -y failed: out'],
  ['out', '  ', 'git x -y failed'],
])('the message for output %j and errors %j', (stdout, stderr, message) => {
  expect(describeGitFailure(['x', '-y'], stdout, stderr)).toBe(message)
})

test.each(['linux', 'win32'] as const)(
  'long paths are asked for where git needs it: %s',
  async (name) => {
    const dir = repo(name)
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue(name)
    const ask = ['config', '--default', 'unset', 'core.longpaths']
    const answers = [await runGit(ask, dir), await changeWithGit(ask, dir)]
    platform.mockRestore()
    const expected = name === 'win32' ? 'true\n' : 'unset\n'
    expect(answers.map(({ stdout }) => stdout)).toEqual([expected, expected])
  },
)

test('no program of git asks its questions in a terminal that nobody sees', async () => {
  vi.stubEnv('GPG_TTY', '/dev/pts/7')
  vi.stubEnv('GIT_TERMINAL_PROMPT', '1')
  const args = ['-c', 'alias.show-env=!echo "[$GPG_TTY] $GIT_TERMINAL_PROMPT"', 'show-env']
  expect((await runGit(args, repo('asking'))).stdout).toBe('[] 0\n')
  vi.unstubAllEnvs()
})

test('a run that takes too long is named without its credentials', async () => {
  const args = ['-c', 'alias.wait=!sleep 30 #', 'wait', 'https://me:secret@host/repo']
  const run = execGit(args, repo('slow'), { timeoutMs: 50 })
  await expect(run).rejects.toThrow(/ wait https:\/\/host\/repo timed out$/)
})

test('no repository and no folder are told apart', async () => {
  mkdirSync(path('plain'))
  const outside = await inspectGitRepository(path('plain')).catch((reason) => reason)
  expect(isMissingRepositoryError(outside)).toBe(true)
  expect(isGitUnavailableError(outside)).toBe(false)
  const missing = await inspectGitRepository(path('nowhere')).catch((reason) => reason)
  expect(isGitUnavailableError(missing)).toBe(true)
  expect(missing.message).toBe(`Folder does not exist: ${path('nowhere')}`)
})

test('a repository from its first moment to a detached head', async () => {
  const dir = repo('inspected')
  write(dir, { 'a.txt': 'a', 'sub/b.txt': 'b' })
  expect(await inspectGitRepository(join(dir, 'sub'))).toEqual({
    repoRoot: dir,
    head: '',
    branch: 'main',
    status: '?? a.txt\n?? sub/b.txt',
  })
  const tree = { sourceCwd: dir, targetPath: path('too-early'), branch: 'early' }
  await expect(createGitWorktree(tree)).rejects.toThrow('has no commit yet')
  const head = commit(dir, 'One')
  git(dir, 'checkout', '--quiet', '--detach')
  expect(await inspectGitRepository(dir)).toEqual({ repoRoot: dir, head, branch: null, status: '' })
})

test('a worktree is made, kept while it holds changes, and removed', async () => {
  const dir = repo('trees', { 'a.txt': 'a' })
  const branch = worktreeBranchName('Fix login', 'ws-1700-k3x9qa')
  const target = worktreeTargetPath(path('worktrees'), dir, 'ws-1')
  expect(target).toBe(path('worktrees', 'trees', 'trees-ws-1'))
  git(dir, 'config', 'branch.autoSetupMerge', 'always')
  await createGitWorktree({ sourceCwd: dir, targetPath: target, branch })
  expect(await inspectGitRepository(target)).toMatchObject({
    repoRoot: dir,
    branch: 'vell/fix-login-1700-k3x9qa',
  })
  // A branch that tracks another one here can't be pushed.
  expect(git(dir, 'for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`)).toBe('')
  expect((await listGitWorktrees(target)).map((entry) => [entry.path, entry.branch])).toEqual([
    [dir, 'main'],
    [target, branch],
  ])
  writeFileSync(join(target, 'new.txt'), '')
  await expect(removeGitWorktree(dir, target)).rejects.toThrow('new.txt')
  commit(target, 'Two')
  await removeGitWorktree(dir, target)
  // As when somebody did so in a terminal before.
  await removeGitWorktree(dir, target)
  await expect(deleteMergedBranch(dir, branch)).rejects.toThrow('not fully merged')
  git(dir, 'merge', '--quiet', branch)
  await deleteMergedBranch(dir, branch)
  expect(git(dir, 'branch', '--list', 'vell/*')).toBe('')
})

test('submodules of one project are repositories of their own', async () => {
  const project = repo('project', { a: 'a' })
  const source = repo('source', { a: 'a' })
  const roots = []
  for (const name of ['one', 'two']) {
    git(project, '-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', source, name)
    const dir = join(project, name)
    const { repoRoot } = await inspectGitRepository(dir)
    const target = path('worktrees', name)
    await createGitWorktree({ sourceCwd: dir, targetPath: target, branch: 'task' })
    await removeGitWorktree(repoRoot, target)
    roots.push(repoRoot)
  }
  expect(roots[0]).not.toBe(roots[1])
})

test('worktree lists with bare and detached entries', () => {
  const output = 'noise\nworktree /a b\nbare\n\nworktree /c\r\nHEAD 12\r\ndetached\r\n'
  expect(parseGitWorktrees(output)).toEqual([
    { path: '/a b', head: null, branch: null, bare: true },
    { path: '/c', head: '12', branch: null, bare: false },
  ])
  expect(parseGitWorktrees('worktree C:/a b/c', win32.normalize)).toMatchObject([
    { path: 'C:\\a b\\c' },
  ])
})

test.each([
  ['Überprüfung Nr. 2', 'uberprufung-nr-2'],
  ['--', 'tab'],
  ['???', 'tab'],
])('%s as a part of a name', (value, slug) => expect(slugifyWorktreePart(value)).toBe(slug))

function watched(dir: string) {
  const onChange = vi.fn()
  const stop = watchGitHead(dir, onChange)
  onTestFinished(stop)
  return { onChange, stop }
}

test.each(['here', 'Windows'])(
  'branches made outside are noticed, in new folders too: %s',
  async (name) => {
    windowsWatch.isOn = name === 'Windows'
    const dir = repo(`watched ${name}`, { 'a.txt': 'a' })
    const tree = path(`watched-tree-${name}`)
    git(dir, 'worktree', 'add', '--quiet', tree)
    const { onChange, stop } = watched(tree)
    // The watch sets itself up in the background: poke until it answers.
    await vi.waitFor(
      () => {
        git(dir, 'branch', '--force', 'poke')
        git(dir, 'branch', '--delete', 'poke')
        expect(onChange).toHaveBeenCalled()
      },
      { timeout: 30_000, interval: 700 },
    )
    const seesNext = async (change: () => void) => {
      await new Promise((resolve) => setTimeout(resolve, 700))
      onChange.mockClear()
      change()
      await eventually(() => expect(onChange).toHaveBeenCalled())
    }
    await seesNext(() => git(dir, 'branch', 'topic/deep/one'))
    const other = git(dir, 'commit-tree', 'HEAD^{tree}', '-m', 'x')
    await seesNext(() => git(dir, 'branch', '--force', 'topic/deep/one', other))
    // Git removes a folder with its last branch.
    await seesNext(() => git(dir, 'branch', '--delete', '--force', 'topic/deep/one'))
    await seesNext(() => git(dir, 'branch', 'topic/two'))
    await seesNext(() => git(dir, 'branch', '--force', 'topic/two', other))
    await seesNext(() => git(tree, 'checkout', '--quiet', '--detach'))
    stop()
    stop()
    windowsWatch.isOn = false
  },
)

test('a repository that is made after its folder was opened is followed', async () => {
  const dir = path('made-later')
  mkdirSync(dir)
  const { onChange } = watched(dir)
  const seesNext = async (change: () => void) => {
    onChange.mockClear()
    change()
    await eventually(() => expect(onChange).toHaveBeenCalled())
  }
  // Long enough for the first look.
  await new Promise((resolve) => setTimeout(resolve, 300))
  await seesNext(() => git(dir, 'init', '--quiet', '--initial-branch', 'main'))
  await seesNext(() => git(dir, 'symbolic-ref', 'HEAD', 'refs/heads/other'))
})

const windows = (env: NodeJS.ProcessEnv, ...files: string[]) => ({
  platform: 'win32',
  env,
  home: 'C:\\Users\\u',
  exists: (file: string) => files.includes(file),
  readdir: () => ['app-1.0', 'packages'],
})

test('git is found where the platform keeps it', () => {
  const quoted = { Path: 'C:\\x;"D:\\Git tools"', GIT_EXECUTABLE: 'C:\\gone\\git.exe' }
  expect(findGitExecutable(windows(quoted, 'D:\\Git tools\\git.exe'))).toBe(
    'D:\\Git tools\\git.exe',
  )
  const desktop = 'C:\\L\\GitHubDesktop\\app-1.0\\resources\\app\\git\\usr\\bin\\git.exe'
  expect(findGitExecutable(windows({ LOCALAPPDATA: 'C:\\L' }, desktop))).toBe(desktop)
  const bundled = 'C:\\Users\\u\\.vell\\agent\\win-git-bash\\cmd\\git.exe'
  expect(findGitExecutable(windows({}, 'C:\\Program Files\\Git\\cmd\\git.exe', bundled))).toBe(
    bundled,
  )
  expect(findGitExecutable(windows({}))).toBeNull()
})

test('the search path gains the folder once, under its own name', () => {
  const env: NodeJS.ProcessEnv = { Path: 'C:\\x' }
  const options = windows(env, 'C:\\Program Files\\Git\\cmd\\git.exe')
  expect(ensureGitOnPath(options)?.addedToPath).toBe(true)
  expect(ensureGitOnPath({ ...options, exists: () => true })?.addedToPath).toBe(false)
  expect(env).toEqual({ Path: 'C:\\Program Files\\Git\\cmd;C:\\x' })
})
