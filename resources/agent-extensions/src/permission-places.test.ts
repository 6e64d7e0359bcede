import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { decide } from './permission-decision'
import { withPlaces } from './permission-places'
import { subjectsOf } from './permission-subject'

/** The home folder is a link, as is the folder of keys in it, and the project is a worktree of ours. */
const places = { ROOT: '', HOME: '', TREE: '' }

beforeAll(() => {
  const root = mkdtempSync(join(tmpdir(), 'places-'))
  const home = join(root, 'disk/me')
  const tree = join(home, '.config/trees/tree')
  for (const folder of [join(tree, 'src'), join(tree, 'secrets'), join(root, 'dotfiles/ssh/old')]) {
    mkdirSync(folder, { recursive: true })
  }
  writeFileSync(join(root, 'dotfiles/ssh/id'), '')
  symlinkSync('disk/me', join(root, 'me'))
  symlinkSync('../../dotfiles/ssh', join(home, '.ssh'))
  symlinkSync(join(home, '.ssh/old'), join(tree, 'old-keys'))
  symlinkSync('secrets', join(tree, 'door'))
  symlinkSync('../..', join(tree, 'up'))
  Object.assign(places, { ROOT: root, HOME: join(root, 'me'), TREE: tree })
  vi.stubEnv('HOME', places.HOME)
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(places.ROOT, { recursive: true })
})

async function verdict(match: string, path: string) {
  const full = path.replace(/^(?:ROOT|HOME|TREE)/, (name) => places[name as keyof typeof places])
  const subjects = subjectsOf({ path: full }, places.TREE)
  const rules = await withPlaces([{ action: 'deny', tool: '*', match }], subjects)
  return decide('ask-commands', rules, 'read', subjects)
}

test.each([
  ['~/.ssh/*', '~/.ssh/id'],
  ['~/.ssh/*', '~me/.ssh/id'],
  ['~/.ssh/*', '$HOME/.ssh/id'],
  ['~/.ssh/*', 'HOME/.ssh/id'],
  ['~/.ssh/*', 'HOME//.SSH/new'],
  ['~/.ssh/*', 'HOME/.ssh'],
  ['~/.ssh/*', 'ROOT/disk/me/.ssh/id'],
  ['~/.ssh/*', 'ROOT/dotfiles/ssh/new'],
  ['~/.ssh/*', '../../../.ssh/id'],
  ['~/.ssh/*', 'old-keys/a'],
  ['~/.ssh/*', 'TREE/old-keys/../id'],
  ['~/.ssh/*', 'old-keys/../new'],
  ['~/.ssh/id', 'ROOT/dotfiles/ssh/id'],
  ['~/*.pem', 'a.pem'],
  ['./secrets/*', 'secrets/key'],
  ['./secrets/*', './/secrets//'],
  ['./secrets/*', 'TREE/secrets/key'],
  ['./secrets/*', 'door/key'],
  ['./door/*', 'secrets/key'],
  ['./*', 'src/a'],
  ['./*', '.'],
  ['.*', './.env'],
  ['~/.config/*', '..'],
  ['~/.config/*', 'HOME/.config/other'],
  ['~/.config/*', 'up/other'],
  ['./../*', '../a'],
])('a rule against %s denies %s', async (match, path) => {
  expect(await verdict(match, path)).toBe('deny')
})

test.each([
  ['~/.ssh/*', 'HOME/.sshd'],
  ['~/.ssh/*', '.ssh/id'],
  ['./secrets/*', 'src/secrets/key'],
  ['./*', '../a'],
  ['./*', './../a'],
  ['./*', 'TREE/../a'],
  ['./*', '~/a'],
  ['.*', 'src/a'],
  ['.*', './src/a'],
  // The work in a worktree goes on.
  ['~/.config/*', '.'],
  ['~/.config/*', 'src/a'],
  ['~/.config/*', 'TREE/src/a'],
  ['./../*', 'src/a'],
])('a rule against %s leaves %s alone', async (match, path) => {
  expect(await verdict(match, path)).toBe('allow')
})

test('a rule for a drive that never answers holds up no call', (context) => {
  const drive = join(places.HOME, 'drive')
  mkdirSync(drive)
  const mount = 'mount -i -t fuse -o fd=9,rootmode=40000,user_id=0,group_id=0 silent "$0"'
  const beside = (command: string, ...args: string[]) => {
    const script = `exec 9<>/dev/fuse && ${mount} && exec "$@"`
    const shell = ['--mount', '--propagation', 'private', 'sh', '-c', script, drive]
    const options = { encoding: 'utf8', timeout: 20_000, killSignal: 'SIGKILL' } as const
    return spawnSync('unshare', [...shell, command, ...args], options)
  }
  if (beside('true').status !== 0) context.skip('this machine lets nobody mount a drive')

  const input = { name: 'read', input: { path: 'a' } }
  const agent = `import permissions from ${JSON.stringify(join(import.meta.dirname, 'vell-desktop-permissions.ts'))}
    permissions({
      async beforeTool(check) {
        const refusal = await check(${JSON.stringify(input)}, { cwd: '/tmp' })
        process.stdout.write(refusal ?? 'allowed', () => process.kill(process.pid, 'SIGKILL'))
      },
    })`
  const rules = [{ action: 'deny', tool: '*', match: '~/drive/private/*' }]
  const file = join(places.ROOT, 'rules.json')
  writeFileSync(file, JSON.stringify({ version: 1, rules }))
  vi.stubEnv('VELL_DESKTOP_PERMISSION_RULES_PATH', file)
  const { stdout } = beside(process.execPath, '--import', 'tsx', '--input-type=module', '-e', agent)
  expect(stdout).toBe('allowed')
})
