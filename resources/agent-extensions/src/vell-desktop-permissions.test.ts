import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { gitSandbox } from '../../../test/git'
import { imitateWindows } from '../../../test/windows'
import type { AgentApi, AgentContext } from './interface'
import permissions from './vell-desktop-permissions'

const OWN_RULES = '.vell-desktop/permission-rules.json'
const { git, path, repo, write } = gitSandbox()
let root: string

function put(path: string, content: unknown): string {
  const file = join(root, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(content))
  return file
}

const rules = (action: string, ...patterns: string[]) => ({
  version: 1,
  rules: patterns.map((match) => ({ action, tool: '*', match })),
})

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'permissions-'))
  const repos = ['app', 'lib'].map((name) => ({ name, workPath: join(root, name) }))
  put(`app/${OWN_RULES}`, rules('deny'))
  vi.stubEnv('VELL_DESKTOP_PERMISSION_MODE', 'ask-commands')
  vi.stubEnv('VELL_DESKTOP_REPO_MAP_PATH', put('data/maps/a.json', { version: 1, repos }))
  const global = put('data/rules.json', rules('deny', 'rm *', 'secrets/*'))
  vi.stubEnv('VELL_DESKTOP_PERMISSION_RULES_PATH', global)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true })
})

async function outcome(name: string, subject: string, cwd = join(root, 'app')) {
  const beforeTool = vi.fn<AgentApi['beforeTool']>()
  permissions({ beforeTool } as unknown as AgentApi)
  const confirm = vi.fn(async () => true)
  const refusal = await beforeTool.mock.calls[0]![0](
    { name, input: { [name === 'bash' ? 'command' : 'path']: subject } },
    { cwd, ui: { confirm } } as unknown as AgentContext,
  )
  if (confirm.mock.calls.length > 0) return 'asked'
  return refusal ? 'denied' : 'allowed'
}

test.each([
  [`app/${OWN_RULES}`, 'data/rules.json'],
  ['data/rules.json', `app/${OWN_RULES}`],
])('while %s is broken, %s still denies', async (broken, sound) => {
  put(broken, 'nonsense')
  put(sound, rules('deny', 'rm *'))
  expect(await outcome('bash', 'rm x')).toBe('denied')
  expect(await outcome('read', 'a.md')).toBe('asked')
})

test('rules behind a link are not taken for none while its folder is away', async () => {
  rmSync(join(root, 'data/rules.json'))
  expect(await outcome('read', 'a.md')).toBe('allowed')
  symlinkSync(join(root, 'dotfiles/rules.json'), join(root, 'data/rules.json'))
  expect(await outcome('read', 'a.md')).toBe('asked')
})

test.each(['', './'])(
  'deny rules reach into the repositories of a linked task; they begin with %j',
  async (start) => {
    put('lib/secrets/key', '')
    put('data/rules.json', rules('deny', `${start}secrets/*`))
    put(`lib/${OWN_RULES}`, rules('deny', `${start}private/*`))
    symlinkSync(join(root, 'lib/secrets'), join(root, 'app/door'))
    expect(await outcome('read', join(root, 'lib/secrets/key'))).toBe('denied')
    expect(await outcome('grep', '../lib/secrets')).toBe('denied')
    expect(await outcome('read', 'door/key')).toBe('denied')
    expect(await outcome('read', '../lib/private/a')).toBe('denied')
    expect(await outcome('read', '../lib/a.md')).toBe('allowed')
    // A repository's rules end at its border.
    expect(await outcome('read', 'private/a')).toBe('allowed')
    expect(await outcome('read', '../library/secrets/key')).toBe('allowed')

    expect(await outcome('write', `../lib/${OWN_RULES}`)).toBe('asked')
    expect(await outcome('write', '../data/maps/a.json')).toBe('asked')
    put(`lib/${OWN_RULES}`, 'nonsense')
    expect(await outcome('read', '../lib/a.md')).toBe('asked')
    expect(await outcome('read', 'a.md')).toBe('allowed')
  },
)

test.each(['.', 'packages/app'])(
  'a worktree obeys what its project forbids, and no more of its rules; they lie in %j',
  async (folder) => {
    const project = repo(`project ${folder}`, { 'a.md': '' })
    const tree = path(`worktree ${folder}`)
    git(project, 'worktree', 'add', '--quiet', '--detach', tree)
    const own = join(folder, OWN_RULES)
    const { rules: denying } = rules('deny', 'touch *', './private/*')
    const { rules: allowing } = rules('allow', 'make')
    write(project, { [own]: JSON.stringify({ version: 1, rules: [...denying, ...allowing] }) })
    vi.stubEnv('VELL_DESKTOP_WORKSPACE_TRUSTED', '1')
    const cwd = join(tree, folder)
    expect(await outcome('write', 'private/key', cwd)).toBe('denied')
    expect(await outcome('write', 'a.md', cwd)).toBe('allowed')
    expect(await outcome('bash', 'make', cwd)).toBe('asked')

    const link = relative(tree, git(tree, 'rev-parse', '--git-dir'))
    write(tree, { '.git': `gitdir: ${link}\n` })
    expect(await outcome('bash', 'touch x', cwd)).toBe('denied')

    put('data/rules.json', { version: 1, rules: [{ action: 'allow', tool: 'write' }] })
    expect(await outcome('write', join(project, own), cwd)).toBe('asked')
    expect(await outcome('write', join(tree, '.git'), cwd)).toBe('asked')
    write(project, { [own]: 'nonsense' })
    expect(await outcome('write', 'a.md', cwd)).toBe('asked')
  },
)

test('a rule for any folder means what lies in a worktree of ours, not the way to it', async () => {
  const project = repo('clients/app', { 'a.md': '' })
  const cwd = path('data/vell-desktop/worktrees/app/1')
  git(project, 'worktree', 'add', '--quiet', '--detach', cwd)
  put('data/rules.json', rules('deny', '*data*', '*data*.md', '*/.*', '*/clients/app/key'))
  expect(await outcome('write', 'a.md', cwd)).toBe('allowed')
  expect(await outcome('write', 'key', cwd)).toBe('denied')
  expect(await outcome('write', 'data.json', cwd)).toBe('denied')
  expect(await outcome('write', '.env', cwd)).toBe('denied')
  expect(await outcome('write', 'data/vell-desktop/worktrees/a.md', cwd)).toBe('denied')
  expect(await outcome('read', path('data/a.md'), cwd)).toBe('denied')
  expect(await outcome('bash', `cat ${cwd}/a.md`, cwd)).toBe('asked')
  expect(await outcome('bash', `cat ${cwd}/key`, cwd)).toBe('denied')
  expect(await outcome('bash', `cat ${cwd}/data.json`, cwd)).toBe('denied')
  expect(await outcome('bash', `cat ${cwd}-2/a.md`, cwd)).toBe('denied')
  expect(await outcome('bash', `cat ${cwd}/../../../a.md`, cwd)).toBe('denied')
  // An agent that works elsewhere reaches it by a way that counts.
  expect(await outcome('read', join(cwd, 'a.md'))).toBe('denied')

  put('data/rules.json', rules('deny', '*/clients/app/*'))
  expect(await outcome('read', join(project, 'a.md'), cwd)).toBe('denied')
  expect(await outcome('read', 'a.md', cwd)).toBe('allowed')
})

test('settings that lie behind a link are no less guarded', async () => {
  for (const name of ['rules.json', 'settings.json']) {
    const file = put(`dotfiles/${name}`, rules('deny'))
    rmSync(join(root, 'data', name), { force: true })
    symlinkSync(file, join(root, 'data', name))
  }
  expect(await outcome('write', '../dotfiles/rules.json')).toBe('asked')
  expect(await outcome('write', '../dotfiles/settings.json')).toBe('asked')
  expect(await outcome('write', '../data/trusted-workspaces.json')).toBe('asked')
  expect(await outcome('write', '../dotfiles/other.json')).toBe('allowed')
})

test.each([
  'GIT~1/config',
  '.git::$INDEX_ALLOCATION/config',
  '.vell-desktop/permission-rules.json::$DATA',
])('on Windows, no other name hides what %s is', async (path) => {
  imitateWindows({ 'GIT~1': join(root, 'app/.git') })
  expect(await outcome('write', path)).toBe('asked')
  expect(await outcome('write', 'a.md')).toBe('allowed')
})
