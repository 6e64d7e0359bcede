import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { decide } from './permission-decision'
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

function verdict(action: 'allow' | 'deny', match: string, path: string) {
  const full = path.replace(/^(?:ROOT|HOME|TREE)/, (name) => places[name as keyof typeof places])
  return decide(
    'ask-commands',
    [{ action, tool: '*', match }],
    'read',
    subjectsOf({ path: full }, places.TREE),
  )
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
])('a rule against %s denies %s', (match, path) => {
  expect(verdict('deny', match, path)).toBe('deny')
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
])('a rule against %s leaves %s alone', (match, path) => {
  expect(verdict('deny', match, path)).toBe('allow')
})
