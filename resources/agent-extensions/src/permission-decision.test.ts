import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PermissionRule } from '../../../shared/types/permissions'
import { imitateWindows } from '../../../test/windows'
import { decide, matchesPattern } from './permission-decision'
import { readEffectiveRules } from './permission-rule-files'
import { subjectsOf } from './permission-subject'

let cwd: string
beforeAll(() => {
  cwd = mkdtempSync(join(tmpdir(), 'permissions-'))
  mkdirSync(join(cwd, 'src'))
  symlinkSync('/etc', join(cwd, 'src/link'))
})
afterAll(() => rmSync(cwd, { recursive: true, force: true }))

function verdict(mode: string, tool: string, subject: string, ...rules: PermissionRule[]) {
  return decide(
    mode,
    rules,
    tool,
    subjectsOf({ [tool === 'bash' ? 'command' : 'path']: subject }, cwd),
  )
}

const allow = (tool: string, match?: string): PermissionRule => ({ action: 'allow', tool, match })
const deny = (tool: string, match?: string): PermissionRule => ({ action: 'deny', tool, match })

test.each([
  ['plan-readonly', 'read', 'a.md', 'allow'],
  ['plan-readonly', 'edit', 'a.md', 'deny'],
  ['plan-readonly', 'bash', 'ls', 'deny'],
  ['plan-readonly', 'deploy', 'x', 'deny'],
  ['ask-edits', 'edit', 'a.md', 'ask'],
  ['ask-edits', 'bash', 'npm install', 'ask'],
  ['ask-edits', 'bash', 'git log --oneline | head -3', 'allow'],
  ['ask-edits', 'bash', 'git diff --output=a', 'ask'],
  ['ask-edits', 'bash', 'git diff --"output"=a', 'ask'],
  ['ask-edits', 'bash', 'cat a > b', 'ask'],
  ['ask-edits', 'bash', 'ls\nrm a', 'ask'],
  ['ask-edits', 'bash', 'echo $(rm a)', 'ask'],
  ['ask-edits', 'bash', `echo \${a:='$''(touch x)'}\${a@P}`, 'ask'],
  ['ask-edits', 'bash', '', 'ask'],
  ['ask-edits', 'deploy', 'x', 'ask'],
  ['ask-commands', 'write', 'a.md', 'allow'],
  ['ask-commands', 'bash', 'ls', 'ask'],
  ['a mode of tomorrow', 'write', 'a.md', 'ask'],
  ['trusted', 'deploy', 'x', 'allow'],
])('without rules, %s decides about %s %j: %s', (mode, tool, subject, expected) => {
  expect(verdict(mode, tool, subject)).toBe(expected)
})

test.each([
  ['a rule without a pattern covers any input', 'edit', 'a.md', [allow('edit')], 'allow'],
  ['denying wins', 'edit', 'a.md', [allow('*'), deny('edit', '*.md')], 'deny'],
  [
    'an allowed command is no cover for another',
    'bash',
    'npm test; rm a',
    [allow('bash', 'npm test*')],
    'ask',
  ],
  [
    'every part may have a rule of its own',
    'bash',
    'npm test && git add a',
    [allow('bash', 'npm test*'), allow('bash', 'git *')],
    'allow',
  ],
  [
    'a part is allowed, but writes a file',
    'bash',
    'npm test > a',
    [allow('bash', 'npm test*')],
    'ask',
  ],
  [
    'exactly this line is allowed',
    'bash',
    'npm test > a',
    [allow('bash', 'npm test > a')],
    'allow',
  ],
  [
    'a denied command hides in a substitution',
    'bash',
    'echo $(rm a)',
    [allow('*'), deny('bash', 'rm *')],
    'deny',
  ],
  ['a folder is allowed', 'edit', 'src/a.ts', [allow('edit', 'src/*')], 'allow'],
  ['the way leads out of the folder', 'edit', 'src/../a.ts', [allow('edit', 'src/*')], 'ask'],
  ['a link leads out of the folder', 'edit', 'src/link/a', [allow('edit', 'src/*')], 'ask'],
  ['the target of a link is denied', 'read', 'src/link/a', [deny('read', '/etc/*')], 'deny'],
  ['a folder stands for what it holds', 'grep', 'src', [deny('*', 'src/*')], 'deny'],
  ['also by another way', 'ls', './src/../src/', [deny('*', 'src/*')], 'deny'],
  ['a file holds nothing', 'read', 'notes', [deny('*', 'notes/*')], 'allow'],
  ['letter case hides nothing', 'Read', 'Secrets/a', [deny('read', 'secrets/*')], 'deny'],
  ['nor do split letters', 'read', 'мой/a'.normalize('NFD'), [deny('read', 'мой/*')], 'deny'],
  ['nor a split accent', 'read', 'privé'.normalize('NFD'), [deny('*', '*prive*')], 'deny'],
])('%s', (_, tool, subject, rules, expected) => {
  expect(verdict('ask-edits', tool, subject, ...rules)).toBe(expected)
})

test.each([
  ['secrets/key', deny('edit', 'secrets\\*'), 'deny'],
  ['secrets\\key', deny('edit', 'secrets\\*'), 'deny'],
  ['.env::$DATA', deny('edit', '.env'), 'deny'],
  ['src::$INDEX_ALLOCATION/a', deny('edit', 'src/*'), 'deny'],
  ['src::$INDEX_ALLOCATION', deny('edit', 'src/*'), 'deny'],
  ['C:\\keys\\a:b', deny('edit', 'C:\\keys\\a'), 'deny'],
  ['SECRET~1/new', deny('edit', 'secret-keys/*'), 'deny'],
  ['src\\a.ts', allow('edit', 'src\\*'), 'allow'],
  ['.env::$DATA', allow('edit', '.env'), 'ask'],
  ['SECRET~1/new', allow('edit', 'secret-keys/*'), 'ask'],
])('on Windows, %s under the rule %j: %s', (path, rule, expected) => {
  imitateWindows({ 'SECRET~1': join(cwd, 'secret-keys') })
  expect(verdict('ask-edits', 'edit', path, rule)).toBe(expected)
})

test.each([
  'for f in *; do rm "$f"; done',
  'if true; then rm a; else ls; fi',
  'X=1 rm a',
  '! rm a',
  'rm\ta',
  '\\rm a',
  'r""m a',
  '/bin/rm a',
  'sudo -u root -n rm a',
  'time rm a',
  'timeout -k 1 5s rm a',
  'find . | xargs -0 rm',
  'find . -name a -exec rm {} +',
  "bash -lc 'cd b && rm a'",
  'env -i X=1 /bin/sh -c "rm a"',
  '2>/dev/null rm a',
  'f() { rm a; }; f',
  'SSH="ssh -i key" rm a',
  "A='b; c d' B=e\\ f rm a",
  'env "A=b c" rm a',
  'sudo -p "your word" rm a',
  '>"my log" rm a',
  '"/my tools/rm" a',
  `bash -c 'A="b c" rm a'`,
  'bash -c "A=\\"b c\\" rm a"',
  'echo "$(A="b c" rm a)"',
  `# don't\nA="b c" rm 'a'`,
])('a rule against rm meets %s', (command) => {
  expect(verdict('trusted', 'bash', command, deny('bash', 'rm *'))).toBe('deny')
})

test.each([
  'git rm a',
  'sudo git rm a',
  'bash -c "git rm a"',
  'command -v rm',
  'echo rm a',
  'rmdir a',
  'A="b c" git rm a',
  'sudo git commit -m "rm a"',
])('a rule against rm leaves %s alone', (command) =>
  expect(verdict('trusted', 'bash', command, deny('bash', 'rm *'))).toBe('allow'),
)

test.each([
  ['git push*', 'git -C . push'],
  ['git push*', 'git -C a -C "b c" --no-pager -c user.name="a b" push origin'],
  ['git push*', 'git --git-dir=.git --work-tree . push'],
  ['git push*', 'git --shallow-file a push'],
  ['git push*', 'cd a && env -i A=b sudo -u me /usr/bin/git -C . push'],
  ['git push*', 'command GIT -C . push'],
  ['git push*', `bash -c 'git -C . push'`],
  ['git push*', '"C:\\Program Files\\Git\\git.exe" -C . push'],
  ['git push*', 'bash.exe -c "git push"'],
  ['git push*', 'git pu\\\nsh'],
  ['kubectl delete*', 'kubectl -n prod delete pod a'],
  ['kubectl delete*', 'kubectl --v=2 -n prod --context=a delete pod a'],
  ['npm publish*', 'npm --prefix sub -s -- publish'],
  ['./deploy prod*', './deploy -v prod'],
])('a rule against %s meets %s', (match, command) => {
  expect(verdict('trusted', 'bash', command, deny('bash', match))).toBe('deny')
  expect(verdict('ask-edits', 'bash', command, allow('bash', match))).toBe('ask')
})

test.each([
  ['git push*', 'git --no-pager diff push.ts'],
  ['git push*', 'git -C push status'],
  ['git push*', 'git stash push'],
  ['npm publish*', 'npm --tag=publish test'],
])('a rule against %s leaves %s alone', (match, command) => {
  expect(verdict('trusted', 'bash', command, deny('bash', match))).toBe('allow')
})

test.each([
  ['git', '-C . ', 'deny'],
  ['sudo', '-u a ', 'deny'],
  ['npm', '-s ', 'allow'],
  ['git log', '-p ', 'allow'],
])('%s with a long line of %j costs neither time nor memory', (program, option, expected) => {
  const command = `${program} ${option.repeat(30_000)}push`
  expect(verdict('trusted', 'bash', command, deny('bash', 'git push*'))).toBe(expected)
})

test('on Windows, a rule also meets a program in a folder', () => {
  imitateWindows()
  const command = 'C:\\Git\\bin\\git.exe push'
  expect(verdict('trusted', 'bash', command, deny('bash', 'git push*'))).toBe('deny')
})

test.each([
  { path: 'secrets/key', command: '' },
  { path: 'a', file: 'secrets/key' },
  { cmd: 'ls', edits: [{ filePath: 'secrets/key' }] },
  { paths: ['a', 'secrets/key'] },
  { path: '~/secrets/key' },
])('no other key hides a denied path: %j', (input) => {
  const rules = [deny('*', 'secrets/*'), deny('*', `${homedir()}/secrets/*`)]
  expect(decide('trusted', rules, 'read', subjectsOf(input, cwd))).toBe('deny')
})

test('the question names the file behind a link, be it still to be written', () => {
  symlinkSync(join(cwd, 'rules.json'), join(cwd, 'notes.txt'))
  expect(subjectsOf({ path: 'notes.txt' }, cwd)).toMatchObject([
    { text: `notes.txt → ${join(cwd, 'rules.json')}` },
  ])
  expect(subjectsOf({ path: 'src/new.ts' }, cwd)).toMatchObject([{ text: 'src/new.ts' }])
})

test.each([
  ['a*b*c', 'a-b-c', true],
  ['a*a', 'a', false],
  ['*', '', true],
  ['a.c', 'abc', false],
  ['a*b', 'a\nb', true],
])('the pattern %j covers %j: %s', (pattern, text, expected) => {
  expect(matchesPattern(pattern, text)).toBe(expected)
})

test('rules that lead to a file without end are no rules file', async () => {
  mkdirSync(join(cwd, '.vell-desktop'))
  symlinkSync('/dev/zero', join(cwd, '.vell-desktop/permission-rules.json'))
  const { problems } = await readEffectiveRules(cwd)
  expect(problems).toEqual([expect.stringContaining('no rules file')])
})
