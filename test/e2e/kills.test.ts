import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { eventually } from '../eventually'
import { environmentOf, gone } from '../processes'
import { createProject, openApp } from './app'
import { saveTeam, startTeam } from './live-team'

/** A program that tells when it is reached, and then takes its time. */
function slowProgram(path: string, reached: string, seconds: number): void {
  writeFileSync(path, `#!/bin/sh\ntouch '${reached}'\nsleep ${seconds}\n`)
  chmodSync(path, 0o755)
}

const isTeammate = (pid: number) => environmentOf(pid).VELL_TEAMS_WORKER === '1'

const commit = (page: Page) =>
  page.evaluate(async () => {
    const { git, workspace } = window.vellDesktop
    const target = {
      workspaceId: (await workspace.getActive())!.id,
      folder: (await git.status()).folder,
      branch: (await git.status()).branch!,
    }
    await git.commit(target, { message: 'Change' })
  })

test.each<[string, (page: Page) => Promise<unknown>, string]>([
  ['a commit', commit, 'Change\nStart'],
  [
    'the install of a package',
    (page) => page.evaluate(() => window.vellDesktop.packages.install('npm:some')),
    'Start',
  ],
  [
    'the start of a team',
    async (page) => startTeam(page, await saveTeam(page, 'Pair', ['Scout'])),
    'Start',
  ],
])(
  'a kill in the middle of %s leaves no process, no lock and no damaged file',
  async (_, act, log) => {
    const { home, folder } = createProject({ 'a.txt': 'a\n' })
    writeFileSync(join(home, '.gitconfig'), '[user]\n\tname = T\n\temail = t@example.com\n')
    const env = { ...process.env, HOME: home }
    const git = (...args: string[]) =>
      execFileSync('git', args, { cwd: folder, encoding: 'utf8', env }).trim()
    git('init', '--quiet')
    git('add', '.')
    git('commit', '--quiet', '--message', 'Start')
    writeFileSync(join(folder, 'a.txt'), 'b\n')

    const reached = join(home, 'reached')
    const script = join(home, 'script.json')
    writeFileSync(script, '{}')
    mkdirSync(join(home, 'bin'))
    // What git has begun it may finish; an install has to end.
    slowProgram(join(folder, '.git/hooks/pre-commit'), reached, 2)
    slowProgram(join(home, 'bin/npm'), reached, 600)
    const app = await openApp({
      home,
      folder,
      settings: { openToHomeOnLaunch: false },
      env: {
        VELL_AGENT_SCRIPT: script,
        PATH: [join(home, 'bin'), process.env.PATH].join(delimiter),
      },
    })
    await app.page.getByText(/Vell running/).waitFor()
    // Teammates get no further than to their first answer.
    const probe = [{ wait: 'forever' }]
    writeFileSync(script, JSON.stringify({ on: { probe } }))
    act(app.page).catch(() => {})
    await eventually(() =>
      expect(existsSync(reached) || app.processes().some(isTeammate)).toBe(true),
    )
    const started = app.processes()
    app.process.kill('SIGKILL')
    await Promise.all(started.map((pid) => gone(pid, 15_000)))

    expect(git('log', '--format=%s')).toBe(log)
    expect(readdirSync(join(folder, '.git')).filter((name) => name.endsWith('.lock'))).toEqual([])
    for (const name of readdirSync(app.dataDir).filter((one) => one.endsWith('.json'))) {
      expect(() => JSON.parse(readFileSync(join(app.dataDir, name), 'utf8')), name).not.toThrow()
    }
  },
)
