import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll } from 'vitest'

export function addHook(dir: string, name: string, script: string): void {
  mkdirSync(join(dir, '.git/hooks'), { recursive: true })
  writeFileSync(join(dir, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}

/** A line for a hook that waits for `.git/go` in this repository, or for the end of the test. */
export const untilGo = (dir: string): string =>
  `until [ -e '${dir}/.git/go' ] || [ ! -e '${dir}' ]; do sleep 0.1; done`

export interface GitSandbox {
  /** A path inside the sandbox's own temporary folder. */
  path: (...parts: string[]) => string
  git: (cwd: string, ...args: string[]) => string
  write: (dir: string, files: Record<string, string | Uint8Array>) => void
  /** A new repository on branch `main`, with one commit when files are given. Answers its folder. */
  repo: (name: string, files?: Record<string, string | Uint8Array>) => string
  commit: (dir: string, message: string) => string
}

/**
 * Real git for the tests of one file, out of reach of this machine's settings: a home,
 * an identity and a temporary folder of their own. Call it at the top of the file.
 */
export function gitSandbox(): GitSandbox {
  let root = ''
  const saved = { ...process.env }

  beforeAll(() => {
    root = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
    const home = join(root, 'home')
    mkdirSync(home)
    const config = join(home, '.gitconfig')
    writeFileSync(
      config,
      '[user]\n\tname = Test\n\temail = test@example.com\n[init]\n\tdefaultBranch = main\n',
    )
    for (const name of Object.keys(process.env)) {
      if (name.startsWith('GIT_')) delete process.env[name]
    }
    Object.assign(process.env, {
      HOME: home,
      GIT_CONFIG_GLOBAL: config,
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_TERMINAL_PROMPT: '0',
    })
  })
  afterAll(() => {
    for (const name of Object.keys(process.env)) {
      if (!(name in saved)) delete process.env[name]
    }
    Object.assign(process.env, saved)
    rmSync(root, { recursive: true, force: true, maxRetries: 5 })
  })

  const path = (...parts: string[]) => join(root, ...parts)
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', args, { cwd, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()
  const write: GitSandbox['write'] = (dir, files) => {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(dir, name)), { recursive: true })
      writeFileSync(join(dir, name), content)
    }
  }
  const commit = (dir: string, message: string) => {
    git(dir, 'add', '--all')
    git(dir, 'commit', '--quiet', '--allow-empty', '--message', message)
    return git(dir, 'rev-parse', 'HEAD')
  }
  const repo: GitSandbox['repo'] = (name, files) => {
    const dir = path(name)
    mkdirSync(dir, { recursive: true })
    git(dir, 'init', '--quiet')
    if (files) {
      write(dir, files)
      commit(dir, 'Start')
    }
    return dir
  }
  return { path, git, write, repo, commit }
}
