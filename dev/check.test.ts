import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitSandbox } from '../test/git'
import { ROOT } from './root'

const { git, path, repo, write } = gitSandbox()

/** Their environment, when they are started in this one. */
function environmentOfTests(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const script = "await import('./vitest.config.ts'); console.log(JSON.stringify(process.env))"
  const args = ['--import', 'tsx', '--input-type=module', '--eval', script]
  return JSON.parse(execFileSync(process.execPath, args, { cwd: ROOT, env, encoding: 'utf8' }))
}

test('tests that a git hook starts have a repository, settings and a language of their own', () => {
  const theirs = repo('theirs', { 'a.txt': 'a' })
  const ours = repo('ours', { 'a.txt': 'a' })
  const before = git(theirs, 'rev-parse', 'HEAD')
  write(path('their home'), { '.gitconfig': '[alias]\n\tmine = version\n' })
  const env = environmentOfTests({
    PATH: process.env.PATH,
    HOME: path('their home'),
    GIT_DIR: join(theirs, '.git'),
    VELL_CODING_AGENT_DIR: path('their home/agent'),
    LC_ALL: 'de_DE.UTF-8',
  })
  const run = (command: string, ...args: string[]) =>
    execFileSync(command, args, { cwd: ours, env, encoding: 'utf8', stdio: 'pipe' }).trim()

  const identity = ['-c', 'user.name=T', '-c', 'user.email=t@example.com']
  run('git', ...identity, 'commit', '--quiet', '--allow-empty', '--message', 'By a test')
  expect(git(theirs, 'rev-parse', 'HEAD')).toBe(before)
  expect(() => run('git', 'mine')).toThrow('not a git command')
  expect(run(process.execPath, '--print', '(1234.5).toLocaleString()')).toBe('1,234.5')
  expect(env.VELL_CODING_AGENT_DIR).toBeUndefined()
})
