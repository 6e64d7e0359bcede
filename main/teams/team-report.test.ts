import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appLog } from '../base/app-log'
import {
  listStyles,
  listTeamWorkspaces,
  readTeamSettingsReport,
  saveTeamSettings,
} from './team-report'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'team-report-'))
  vi.stubEnv('HOME', root)
  vi.stubEnv('VELL_CODING_AGENT_DIR', join(root, 'agent'))
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(root, 'data'))
})
afterEach(() => vi.unstubAllEnvs())

function write(path: string, content: unknown = {}): void {
  mkdirSync(join(root, path, '..'), { recursive: true })
  writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content))
}

test('a fresh home has the built-in styles and no teams', async () => {
  const styles = ['normal', 'soviet', 'pirate'].map((id) => ({ id, custom: false }))
  expect(await readTeamSettingsReport()).toMatchObject({
    packageInstalled: false,
    packageVersion: null,
    teamsRoot: join(root, 'agent', 'teams'),
    styles,
    teams: [],
    teamsTotal: 0,
  })
})

test('the user’s styles come after the built-in ones and replace none', async () => {
  for (const name of ['normal.json', 'b.json', 'a.json', 'notes.txt', '.json']) write(name)
  const ids = (await listStyles(root)).map(({ id, custom }) => [id, custom])
  expect(ids.slice(3)).toEqual([
    ['a', true],
    ['b', true],
  ])
})

test('the newest teams are listed and all are counted, whatever lies beside them', async () => {
  for (let day = 10; day < 34; day++) {
    write(`teams/t${day}/config.json`, { teamId: `id${day}`, updatedAt: `2026-01-${day}` })
  }
  write('teams/undated/config.json', { members: [{ name: 'ada', role: 3 }, 'x'], hooks: {} })
  write('teams/broken/config.json', '{')
  write('teams/_roles/a/role.json')
  write('teams/file.txt', '')
  write('teams/t33/tasks/id33/1.json')
  write('teams/t33/tasks/id33/.highwatermark', '1')
  const { teams, total } = await listTeamWorkspaces(join(root, 'teams'))
  expect(total).toBe(25)
  expect(teams.map(({ id }) => id)).toEqual(
    Array.from({ length: 20 }, (_, index) => `id${33 - index}`),
  )
  expect(teams[0]).toMatchObject({ tasksTotal: 1, members: [], hasHookPolicyOverride: false })
})

test('a team without an id has the name of its folder', async () => {
  write('teams/own/config.json', { members: [{ name: 'ada', role: 3 }, 'x'], hooks: {} })
  const { teams } = await listTeamWorkspaces(join(root, 'teams'))
  expect(teams).toMatchObject([
    {
      id: 'own',
      members: [{ name: 'ada', role: null, status: null }],
      hasHookPolicyOverride: true,
    },
  ])
})

test('switching hooks on is noted once', async () => {
  const warn = vi.spyOn(appLog, 'warn')
  for (const hooksEnabled of [true, true, false]) await saveTeamSettings({ hooksEnabled })
  expect(warn.mock.calls).toEqual([['teams', expect.stringContaining('Hooks enabled')]])
  warn.mockRestore()
})
