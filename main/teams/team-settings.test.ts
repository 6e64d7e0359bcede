import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../shared/settings/app-settings'
import { applyPermissionModeToStartOptions } from '../workspaces/runtimes/start-options'
import { teamEnv, teamEnvSources, teamSettingsFromEnv } from './team-environment'
import { resolveHooksDir, resolveStylesDir, resolveTeamsRoot } from './team-folders'
import { TeamSettingsStore, teamSettingsStore } from './team-settings'

let dir: string
let file: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'team-settings-'))
  file = join(dir, 'data', 'team-settings.json')
  vi.stubEnv('HOME', dir)
  vi.stubEnv('VELL_CODING_AGENT_DIR', '')
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(dir, 'data'))
})
afterEach(() => vi.unstubAllEnvs())

const newStore = () => new TeamSettingsStore(() => file)

test('saved settings are there at the next start, and only valid ones', async () => {
  const store = newStore()
  expect(store.get()).toEqual({})
  const saved = await store.save({ hooksTimeoutMs: '60000', style: 'Soviet', autoClaim: 'yes' })
  expect(saved).toEqual({ style: 'soviet', hooksTimeoutMs: 60_000 })
  expect(store.get()).toBe(saved)
  expect(newStore().get()).toEqual(saved)
  expect(readFileSync(file, 'utf8')).toBe('{\n  "style": "soviet",\n  "hooksTimeoutMs": 60000\n}\n')
  await store.save({})
  expect(readFileSync(file, 'utf8')).toBe('{}\n')
})

test.each(['{"style": "soviet"', '[1]'])('a damaged file is kept: %s', async (text) => {
  mkdirSync(join(dir, 'data'))
  writeFileSync(file, text)
  const store = newStore()
  expect(store.get()).toEqual({})
  expect(readFileSync(file, 'utf8')).toBe(text)
  await store.save({ style: 'pirate' })
  await store.save({ style: 'normal' })
  const [aside, ...others] = readdirSync(join(dir, 'data')).filter((name) =>
    name.includes('damaged'),
  )
  expect(others).toEqual([])
  expect(readFileSync(join(dir, 'data', aside!), 'utf8')).toBe(text)
})

test('a save that fails changes nothing', async () => {
  const store = newStore()
  await store.save({ style: 'pirate' })
  file = join(file, 'below-a-file.json')
  await expect(store.save({ style: 'soviet' })).rejects.toThrow()
  expect(store.get()).toEqual({ style: 'pirate' })
})

test('the next agent is told what was set, and nothing else', async () => {
  await teamSettingsStore.save({ style: 'pirate', autoClaim: false, rootDir: 'shared/teams' })
  const { env = {} } = await applyPermissionModeToStartOptions(
    { env: { VELL_TEAMS_STYLE: 'soviet' } },
    DEFAULT_SETTINGS,
  )
  const told = Object.entries(env).filter(([name]) => name.startsWith('VELL_TEAMS_'))
  expect(Object.fromEntries(told)).toEqual({
    VELL_TEAMS_STYLE: 'pirate',
    VELL_TEAMS_DEFAULT_AUTO_CLAIM: '0',
    VELL_TEAMS_ROOT_DIR: 'shared/teams',
  })
})

test('variables lead back to the settings they came from', () => {
  const settings = {
    style: 'deep-sea',
    autoClaim: true,
    rootDir: '/srv/teams',
    hooksEnabled: false,
    hooksDir: 'hooks',
    hooksTimeoutMs: 1000,
    hooksFailureAction: 'reopen_followup',
    hooksMaxReopensPerTask: 0,
    hooksFollowupOwner: 'none',
  } as const
  expect(teamSettingsFromEnv(teamEnv(settings))).toEqual(settings)
})

test('each variable names its source', () => {
  mkdirSync(join(dir, '.vell'))
  const lines = ['STYLE=soviet', 'DEFAULT_AUTO_CLAIM=maybe', 'HOOKS_ENABLED=true', 'HOOKS_DIR=x']
  writeFileSync(join(dir, '.vell', '.env'), lines.map((line) => `VELL_TEAMS_${line}\n`).join(''))
  vi.stubEnv('VELL_TEAMS_STYLE', 'pirate')
  vi.stubEnv('VELL_TEAMS_HOOKS_DIR', '')
  vi.stubEnv('VELL_TEAMS_HOOKS_FOLLOWUP_OWNER', 'false')
  const rows = teamEnvSources({ style: 'normal' }).map(({ key, value, source }) => [
    key.replace('VELL_TEAMS_', ''),
    value,
    source,
  ])
  expect(rows).toEqual([
    ['STYLE', 'normal', 'app'],
    ['DEFAULT_AUTO_CLAIM', '1', 'default'],
    ['ROOT_DIR', '', 'default'],
    ['HOOKS_ENABLED', '1', 'dotenv'],
    ['HOOKS_DIR', '', 'environment'],
    ['HOOK_TIMEOUT_MS', '60000', 'default'],
    ['HOOKS_FAILURE_ACTION', 'warn', 'default'],
    ['HOOKS_MAX_REOPENS_PER_TASK', '3', 'default'],
    ['HOOKS_FOLLOWUP_OWNER', 'false', 'environment'],
  ])
})

test('relative folders count from the agent home and from the teams root', () => {
  const home = join(dir, '.vell', 'agent')
  expect(resolveTeamsRoot({})).toBe(join(home, 'teams'))
  expect(resolveTeamsRoot({ rootDir: 'shared/teams' })).toBe(join(home, 'shared', 'teams'))
  expect(resolveTeamsRoot({ rootDir: ' /srv/teams ' })).toBe('/srv/teams')
  expect(resolveHooksDir({}, '/srv')).toBe(join('/srv', '_hooks'))
  expect(resolveHooksDir({ hooksDir: 'own' }, '/srv')).toBe(join('/srv', 'own'))
  expect(resolveStylesDir('/srv')).toBe(join('/srv', '_styles'))
})
