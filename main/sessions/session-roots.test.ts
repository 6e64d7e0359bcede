import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  desanitizeSessionDir,
  isSessionArtifactDir,
  qorSessionDirName,
  sanitizePath,
} from './project-folders'
import {
  engineForBoundSession,
  engineForSessionPath,
  getSessionRoots,
  isWithinSessionRoots,
} from './session-roots'

beforeEach(() => {
  vi.stubEnv('VELL_CODING_AGENT_DIR', '/agents/vell')
  vi.stubEnv('QOR_CODING_AGENT_DIR', '/agents/qor')
})
afterEach(() => vi.unstubAllEnvs())

test.each([
  ['/agents/vell/sessions', 'vell'],
  ['/agents/vell/sessions/--a--/x.jsonl', 'vell'],
  ['/agents/qor/sessions/-a/x.jsonl', 'qor'],
  ['/agents/vell/sessions/../settings.json', undefined],
  ['/agents/vell/sessions/..hidden/x.jsonl', undefined],
  ['/agents/vell/sessions-old/x.jsonl', undefined],
])('the agent of %s is %s', (path, engine) => {
  expect(engineForSessionPath(path)).toBe(engine)
  expect(isWithinSessionRoots(path)).toBe(engine !== undefined)
})

test('a link out of the sessions is outside, also one that leads to nothing yet', () => {
  const home = mkdtempSync(join(tmpdir(), 'agent-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  vi.stubEnv('VELL_CODING_AGENT_DIR', home)
  const sessions = join(home, 'sessions')
  mkdirSync(sessions)
  symlinkSync(home, join(sessions, 'out'))
  symlinkSync(join(home, 'nothing.jsonl'), join(sessions, 'x.jsonl'))
  const isWithin = (name: string) => isWithinSessionRoots(join(sessions, name))
  expect(['new/y.jsonl', 'out/y.jsonl', 'x.jsonl'].map(isWithin)).toEqual([true, false, false])
})

test('a fork decides the agent before the session that is reopened', () => {
  const sessionPath = '/agents/vell/sessions/a/x.jsonl'
  const forkSessionPath = '/agents/qor/sessions/a/x.jsonl'
  expect(engineForBoundSession({ sessionPath, forkSessionPath })).toBe('qor')
  expect(engineForBoundSession({ sessionPath })).toBe('vell')
  expect(engineForBoundSession({})).toBeUndefined()
})

test('agents that share a home have one root, and the homes follow the environment', () => {
  vi.stubEnv('QOR_CODING_AGENT_DIR', '/agents/vell')
  expect(getSessionRoots()).toEqual(['/agents/vell/sessions'])
  vi.stubEnv('VELL_CODING_AGENT_DIR', '')
  vi.stubEnv('HOME', '/home/user')
  expect(getSessionRoots()).toEqual(['/home/user/.vell/agent/sessions', '/agents/vell/sessions'])
})

test('project folders are named as the agents name them', () => {
  expect(sanitizePath('/home/user/my-app')).toBe('--home-user-my-app--')
  expect(sanitizePath('C:\\Users\\user\\app')).toBe('--C--Users-user-app--')
  const qor = (path: string) => qorSessionDirName(path, '/home/user', '/tmp')
  expect(qor('/home/user/code/app')).toBe('-code-app')
  expect(qor('/home/user')).toBe('-')
  expect(qor('/tmp/x')).toBe('-tmp-x')
  expect(qor('/tmp')).toBe('-tmp')
  expect(qor('/srv/x')).toBe('--srv-x--')
})

test.each([
  ['--C--Users-user--', 'C:\\Users\\user'],
  ['--D----', 'D:\\'],
  ['--home-user-my-app--', '/home/user/my/app'],
  ['-code-app', '-code-app'],
])('%s comes back as %s', (name, path) => expect(desanitizeSessionDir(name)).toBe(path))

test('artifact folders are told from projects', () => {
  const id = '0190a8c4-1b2d-7c3e-8f4a-5b6c7d8e9f00'
  expect(isSessionArtifactDir(`2026-01-02T03-04-05-678Z_${id}`)).toBe(true)
  expect(isSessionArtifactDir(`2026-01-02T03-04-05-678Z_${id}.jsonl`)).toBe(false)
})
