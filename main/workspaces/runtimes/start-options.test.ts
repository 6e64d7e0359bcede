import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import type { AgentEngineKind } from '../../../shared/types/agent'
import type { AppSettings } from '../../../shared/types/settings'
import { resetVellResolution, setVellExecutableOverride } from '../../agent/find/cli'
import { appLog } from '../../base/app-log'
import {
  applyPermissionModeToStartOptions,
  applyResumePreference,
  keepModel,
  removeToolArgs,
  validateStartOptions,
} from './start-options'

const EXTENSIONS = ['permissions', 'next-steps', 'ask-user', 'team'].map(
  (name) => `vell-desktop-${name}.ts`,
)
let dir: string
const extension = (name: string) => join(dir, name)
const settings = (changes: Partial<AppSettings>) => ({ ...DEFAULT_SETTINGS, ...changes })

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'start-options-'))
  vi.stubEnv('HOME', dir)
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', dir)
  vi.stubEnv('SHELL', '/bin/false')
  vi.stubEnv('PATH', join(dir, 'bin'))
  resetVellResolution()
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

const installAgent = (name: AgentEngineKind) => {
  mkdirSync(join(dir, 'bin'), { recursive: true })
  writeFileSync(join(dir, 'bin', name), '')
}
const install = (names = EXTENSIONS) => {
  for (const name of names) writeFileSync(extension(name), '')
}
const pairs = (names: string[]) => names.flatMap((name) => ['-e', extension(name)])

test('planning limits the tools, whatever the caller asked for', async () => {
  install()
  const options = { engine: 'vell' as const, args: ['-t', 'bash', '--x', '--tools=bash', '-nt'] }
  const planned = await applyPermissionModeToStartOptions(
    options,
    settings({ permissionMode: 'plan-readonly' }),
    extension,
  )
  expect(planned.args).toEqual([
    '--x',
    '--tools',
    'read,grep,find,ls,suggest_next_steps,ask_user',
    ...pairs(EXTENSIONS),
  ])
})

test('without the questions an agent gets neither their extension nor their folder', async () => {
  install()
  installAgent('vell')
  installAgent('qor')
  const { args, env } = await applyPermissionModeToStartOptions(
    { forkSessionPath: join(dir, '.qor/agent/sessions/a.jsonl') },
    settings({ permissionMode: 'plan-readonly', askUserQuestions: false, suggestNextSteps: false }),
    extension,
  )
  expect(args).toEqual(['--tools', 'read,grep,glob', ...pairs([EXTENSIONS[0]!, EXTENSIONS[3]!])])
  expect(env).not.toHaveProperty('VELL_DESKTOP_ASK_USER_DIR')
  expect(env?.VELL_DESKTOP_AGENT_LABEL).toBe('QOR')
})

test.each([
  ['vell', '.qor', 'read,grep,find,ls', 'Vell'],
  ['qor', '.vell', 'read,grep,glob', 'QOR'],
] as const)('only %s is there for a session in %s', async (installed, folder, tools, label) => {
  installAgent(installed)
  vi.spyOn(appLog, 'warn').mockImplementation(() => {})
  setVellExecutableOverride(null, installed)
  const { args, env } = await applyPermissionModeToStartOptions(
    { sessionPath: join(dir, folder, 'agent/sessions/a.jsonl') },
    settings({ permissionMode: 'plan-readonly' }),
    extension,
  )
  expect(args).toEqual(['--tools', tools])
  expect(env?.VELL_DESKTOP_AGENT_LABEL).toBe(label)
})

test.each(['ask-edits', 'ask-commands', 'trusted'] as const)('%s keeps all tools', async (mode) => {
  install()
  const options = {
    engine: 'vell' as const,
    args: ['-t', 'bash'],
    env: { A: '1', VELL_DESKTOP_PERMISSION_MODE: 'x' },
  }
  const started = await applyPermissionModeToStartOptions(
    options,
    settings({ permissionMode: mode }),
    extension,
  )
  expect(started.args).toEqual(['-t', 'bash', ...pairs(EXTENSIONS)])
  expect(started.env).toMatchObject({
    A: '1',
    VELL_DESKTOP_PERMISSION_MODE: mode,
    VELL_DESKTOP_WORKSPACE_TRUSTED: '0',
    VELL_DESKTOP_LANGUAGE: 'en',
  })
})

test.each([
  ['ask-edits', ['--tools', 'read,grep,glob'], 1],
  ['ask-commands', ['--tools', 'read,grep,glob'], 1],
  ['trusted', [], 0],
] as const)('%s when nothing can ask the user', async (permissionMode, args, errors) => {
  const error = vi.spyOn(appLog, 'error').mockImplementation(() => {})
  const engine: AgentEngineKind = 'qor'
  installAgent(engine)
  const started = await applyPermissionModeToStartOptions(
    { engine },
    settings({ permissionMode }),
    extension,
  )
  expect(started.args).toEqual(args)
  expect(error).toHaveBeenCalledTimes(errors)
})

test('the last session continues only when the start names none', () => {
  const on = settings({ resumeLastSession: true })
  expect(applyResumePreference({ sessionPath: '' }, on).continueSession).toBe(true)
  for (const options of [{ continueSession: false }, { sessionPath: 's' }, { noSession: true }]) {
    expect(applyResumePreference(options, on)).toBe(options)
  }
})

test('the page chooses only what it may', () => {
  expect(
    validateStartOptions({
      cwd: '',
      noSession: false,
      continueSession: false,
      env: { A: 'a', B: 1 },
      engine: 'qor',
    }),
  ).toEqual({ cwd: '', continueSession: false, env: { A: 'a' } })
  expect(() => validateStartOptions([])).toThrow('Start options must be an object')
  expect(() => validateStartOptions({ cwd: null })).toThrow('cwd must be a string')
  expect(() => validateStartOptions({ args: ['a', 1] })).toThrow('args must be a string array')
})

test('a tool option at the end has no value to drop', () => {
  expect(removeToolArgs(['a', '--no-builtin-tools', '-t'])).toEqual(['a'])
})

test.each([
  ['goes on with its model', { engine: 'qor' }, 'own'],
  ['takes the one that is asked for', { engine: 'qor', model: 'new' }, 'new'],
  ['of another engine knows nothing of it', { engine: 'vell' }, undefined],
] as const)('an agent that restarts %s', (_, options, expected) => {
  const agent = { model: { provider: 'p', id: 'own' }, getEngineKind: () => 'qor' as const }
  expect(keepModel(options, agent).model).toBe(expected)
})
