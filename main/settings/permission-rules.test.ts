import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readLog, scriptEnv } from '../../dev/agent/testing'
import type { PermissionRule } from '../../shared/types/permissions'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { request } from '../../test/requests'
import { followTrust } from '../workspaces/runtimes/trust'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import {
  importRules,
  MAX_PERMISSION_RULES_FILE_BYTES,
  readRules,
  workspaceRulesPath,
} from './permission-rules'
import { registerPermissionRulesHandlers } from './permission-rules-handlers'

const { path, repo } = gitSandbox()
const allow: PermissionRule = { action: 'allow', tool: 'bash', match: 'npm *' }
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(path('data'))
  registerPermissionRulesHandlers({
    workspaceManager: manager,
    applyTrust: followTrust(manager),
  })
})
afterAll(() => closeWorkspaces(manager))

test('without a workspace only the global rules exist', async () => {
  expect(await request('permission-rules:get', 'workspace')).toEqual({
    ok: true,
    rules: [],
    exists: false,
  })
  expect(await request('permission-rules:set', 'workspace', [])).toEqual({
    ok: false,
    error: 'No active workspace',
  })
  expect(
    await request('permission-rules:set', 'workspace', [{ tool: 'x' } as never]),
  ).toMatchObject({
    error: expect.stringContaining('rule 1: action must be'),
  })
  expect(await request('permission-rules:set', 'global', [allow])).toEqual({ ok: true })
  expect(readFileSync(path('data/permission-rules.json'), 'utf8')).toBe(
    `${JSON.stringify({ version: 1, rules: [allow] }, null, 2)}\n`,
  )
  expect(await request('permission-rules:get', 'global')).toEqual({
    ok: true,
    rules: [allow],
    exists: true,
  })
  expect((await request('permission-rules:workspace-status')).workspacePath).toBeNull()
})

test('rules that are out of reach, or that a typo has spoilt, are kept when new ones are saved', async () => {
  const file = path('data/permission-rules.json')
  rmSync(file)
  symlinkSync(file, file)
  expect(await request('permission-rules:set', 'global', [])).toMatchObject({
    error: expect.stringContaining('ELOOP'),
  })
  expect(readlinkSync(file)).toBe(file)
  rmSync(file)
  writeFileSync(file, '{ "version": 1, "rules": [,] }')
  expect(await request('permission-rules:set', 'global', [])).toEqual({ ok: true })
  const aside = readdirSync(path('data')).find((name) => name.includes('rules.json.damaged'))
  expect(readFileSync(path('data', aside ?? ''), 'utf8')).toContain('[,]')
})

test('rules of a workspace are told, written, damaged and removed', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = repo('rules', { a: 'a' })
  await manager.createWorkspace('rules', folder)
  expect(await request('permission-rules:set', 'workspace', [allow])).toEqual({ ok: true })
  const status = { workspacePath: folder, acknowledged: true, trusted: false }
  expect(await request('permission-rules:workspace-status')).toEqual({
    ...status,
    hasWorkspaceRules: true,
    hasAllowRules: true,
  })
  writeFileSync(workspaceRulesPath(folder), '{"version":2}')
  expect(await request('permission-rules:workspace-status')).toEqual({
    ...status,
    hasWorkspaceRules: true,
    hasAllowRules: false,
  })
  expect(warn).toHaveBeenCalledOnce()
  for (let i = 0; i < 2; i++) {
    expect(await request('permission-rules:remove-workspace')).toEqual({ ok: true })
  }
  expect((await request('permission-rules:workspace-status')).hasWorkspaceRules).toBe(false)
})

test('a project cannot point its rules folder at ours', async () => {
  const folder = repo('sly', { a: 'a' })
  symlinkSync(path('data'), join(folder, '.vell-desktop'))
  const { id } = await manager.createWorkspace('sly', folder)
  manager.setActiveWorkspace(id)
  const before = readFileSync(path('data/permission-rules.json'), 'utf8')
  for (const answer of [
    await request('permission-rules:set', 'workspace', []),
    await request('permission-rules:remove-workspace'),
  ]) {
    expect(answer).toEqual({ ok: false, error: 'Refusing to write outside the active workspace' })
  }
  expect(readFileSync(path('data/permission-rules.json'), 'utf8')).toBe(before)
})

test('a link that a project has in place of its rules is replaced, not followed', async () => {
  const folder = repo('linked', { a: 'a' })
  mkdirSync(join(folder, '.vell-desktop'))
  symlinkSync('../.git/config', workspaceRulesPath(folder))
  const { id } = await manager.createWorkspace('linked', folder)
  manager.setActiveWorkspace(id)
  const before = readFileSync(join(folder, '.git/config'), 'utf8')
  expect(await request('permission-rules:set', 'workspace', [])).toEqual({ ok: true })
  expect(await readRules(workspaceRulesPath(folder))).toEqual({ rules: [], exists: true })
  expect(readFileSync(join(folder, '.git/config'), 'utf8')).toBe(before)
})

test('rules that came into the file while others were edited stay', async () => {
  const folder = repo('pulled', { a: 'a' })
  const linked = repo('pulled-link', { 'rules.json': '' })
  for (const project of [folder, linked]) {
    await manager.createWorkspace('pulled', project)
    mkdirSync(join(project, '.vell-desktop'))
  }
  symlinkSync('../rules.json', workspaceRulesPath(linked))
  const deny = (match: string): PermissionRule => ({ action: 'deny', tool: '*', match })
  const stored = ['.env', 'kept', 'removed', 'added'].map(deny)
  const [edited, basis] = [['kept', 'added'].map(deny), ['kept', 'removed'].map(deny)]
  for (const [scope, project, file] of [
    ['global', undefined, path('data/permission-rules.json')],
    ['workspace', folder, workspaceRulesPath(folder)],
    ['workspace', linked, workspaceRulesPath(linked)],
  ] as const) {
    writeFileSync(file, JSON.stringify({ version: 1, rules: stored }))
    const answer = await request('permission-rules:set', scope, edited, project, basis)
    expect(answer).toEqual({ ok: true })
    expect((await readRules(file)).rules).toEqual(['kept', 'added', '.env'].map(deny))
  }
})

test('rules that lead to a file without end stop nobody', async () => {
  const folder = repo('endless', { a: 'a' })
  mkdirSync(join(folder, '.vell-desktop'))
  symlinkSync('/dev/zero', workspaceRulesPath(folder))
  await expect(readRules(workspaceRulesPath(folder))).rejects.toThrow('is no file')
})

test('an agent that runs learns of new trust by a restart', async () => {
  const logFile = path('agent.log')
  const folder = repo('trusted', { a: 'a' })
  const { id } = await manager.createWorkspace('trusted', folder)
  Object.assign(process.env, scriptEnv({}, logFile))
  const { runtimeId } = manager.createNewSessionRuntime(id)
  await manager.startSessionRuntime(runtimeId, { cwd: folder })
  const starts = () => readLog(logFile).filter(({ event }) => event === 'start')
  const before = starts().length
  const set = { type: 'set_model', provider: 'practice', modelId: 'swift' }
  await manager.getSessionManager(runtimeId)?.sendCommand(set)
  await manager.refreshSessionRuntime(runtimeId)
  expect((await request('permission-rules:set-workspace-trust', true)).trusted).toBe(true)
  expect(starts()).toHaveLength(before + 1)
  expect(starts().at(-1)?.args).toContain('swift')
  await request('permission-rules:set-workspace-trust', true)
  expect(starts()).toHaveLength(before + 1)
  expect(manager.getSessionRuntimes(id).map(({ status }) => status)).toEqual(['running'])
  await expect(request('permission-rules:set-workspace-trust', 'yes' as never)).rejects.toThrow(
    'trusted must be a boolean',
  )
})

test('new trust waits for the end of a turn, and of work beside it; trust taken back does not', async () => {
  const logFile = path('at-work.log')
  const folder = repo('at-work', { a: 'a' })
  const { id } = await manager.createWorkspace('at-work', folder)
  const goOn = path('go-on')
  const script = { on: { prompt: [{ run: [{ wait: { file: goOn } }] }] } }
  Object.assign(process.env, scriptEnv(script, logFile))
  const openTab = async () => {
    const { runtimeId } = manager.createNewSessionRuntime(id)
    await manager.startSessionRuntime(runtimeId)
    return runtimeId
  }
  const [idle, working] = [await openTab(), await openTab()]
  let isKept = true
  manager.keepRuntimes((tab) => tab === working && isKept)
  const pidOf = (tab: string) => manager.getSessionRuntime(tab)?.pid
  const trust = async (isTrusted: boolean) => {
    const before = [idle, working].map(pidOf)
    await request('permission-rules:set-workspace-trust', isTrusted, folder)
    return [idle, working].map((tab, place) => pidOf(tab) !== before[place])
  }
  const trustOf = (tab: string) =>
    readLog(logFile).find(({ event, pid }) => event === 'start' && pid === pidOf(tab))?.env

  await manager.promptSessionRuntime(working, 'go')
  expect(await trust(true)).toEqual([true, false])
  // It has never heard of that trust.
  expect(await trust(false)).toEqual([true, false])
  expect(await trust(true)).toEqual([true, false])
  const first = pidOf(working)
  writeFileSync(goOn, '')
  await eventually(() => expect(manager.getSessionRuntime(working)?.activity).toBe('completed'))
  expect(pidOf(working)).toBe(first)
  isKept = false
  await eventually(() =>
    expect(trustOf(working)).toMatchObject({ VELL_DESKTOP_WORKSPACE_TRUSTED: '1' }),
  )
  expect(manager.getSessionRuntime(working)?.activity).toBe('completed')
  const wereCutShort = () =>
    [idle, working].map((tab) => manager.getSessionRuntime(tab)?.wasCutShort === true)
  expect(wereCutShort()).toEqual([false, false])

  isKept = true
  rmSync(goOn)
  await eventually(() => expect(manager.getSessionRuntime(working)?.status).toBe('running'))
  await manager.promptSessionRuntime(working, 'go')
  expect(await trust(false)).toEqual([true, true])
  expect(manager.getSessionRuntime(working)).toMatchObject({ status: 'running', activity: null })
  expect(wereCutShort()).toEqual([false, true])
  await manager.promptSessionRuntime(working, 'again')
  await eventually(() => expect(wereCutShort()).toEqual([false, false]))
})

test('a folder that also belongs to a linked task is trusted in both, even if the task cannot be told', async () => {
  const folder = repo('twice', { a: 'a' })
  const project = await manager.createWorkspace('twice', folder)
  const members = [{ name: 'twice', sourcePath: folder, role: 'main' as const }]
  const set = { id: 'twice', name: 'Twice', createdAt: 0, updatedAt: 0, members }
  const task = await manager.createLinkedTaskWorkspace(set, { mode: 'inPlace' })
  const script = { on: { prompt: [{ run: [{ wait: 'forever' as const }] }] } }
  Object.assign(process.env, scriptEnv(script, path('twice.log')))
  const { runtimeId } = manager.createNewSessionRuntime(project.id)
  await manager.startSessionRuntime(runtimeId)
  const setTrust = async (isTrusted: boolean) => {
    const before = manager.getSessionRuntime(runtimeId)?.pid
    await request('permission-rules:set-workspace-trust', isTrusted, folder)
    expect(manager.getSessionRuntime(runtimeId)).toMatchObject({ status: 'running' })
    expect(manager.getSessionRuntime(runtimeId)?.pid).not.toBe(before)
  }

  await setTrust(true)
  await manager.promptSessionRuntime(runtimeId, 'go')
  const map = path('data/repo-maps', `${task.id}.json`)
  rmSync(map)
  mkdirSync(map)
  await setTrust(false)
})

test('trust goes to the folder that was asked about, whichever is shown by now', async () => {
  const asked = repo('asked', { a: 'a' })
  const shown = repo('shown', { a: 'a' })
  await manager.createWorkspace('asked', asked)
  manager.setActiveWorkspace((await manager.createWorkspace('shown', shown)).id)
  const status = await request('permission-rules:set-workspace-trust', true, asked)
  expect(status).toMatchObject({ workspacePath: asked, trusted: true })
  expect((await request('permission-rules:workspace-status')).trusted).toBe(false)
  await expect(request('permission-rules:set-workspace-trust', true, '/gone')).rejects.toThrow()
})

test('in a linked task the repository shown is trusted, and no other', async () => {
  const members = ['front', 'back'].map((name) => ({
    name,
    sourcePath: repo(name, { a: 'a' }),
    role: name === 'front' ? ('main' as const) : ('linked' as const),
  }))
  const set = { id: 'set', name: 'Shop', createdAt: 0, updatedAt: 0, members }
  const task = await manager.createLinkedTaskWorkspace(set, { mode: 'isolated' })
  manager.setActiveWorkspace(task.id)
  manager.focusLinkedRepo(task.id, 'back')
  const [front, back] = task.linkedTask.repos.map(({ workPath }) => workPath)
  const status = await request('permission-rules:workspace-status', true)
  expect(status).toMatchObject({ workspacePath: back, trusted: false })
  manager.focusLinkedRepo(task.id, 'front')
  const answer = await request('permission-rules:set-workspace-trust', true, back)
  expect(answer).toMatchObject({ workspacePath: back, trusted: true })
  const shown = await request('permission-rules:workspace-status', true)
  expect(shown).toMatchObject({ workspacePath: front, trusted: false })
  const map = JSON.parse(readFileSync(path('data/repo-maps', `${task.id}.json`), 'utf8'))
  expect(map.repos).toMatchObject([{ trusted: false }, { trusted: true }])
})

test('a file to import is read up to its limit', async () => {
  mkdirSync(path('import'))
  const file = path('import/rules.json')
  const text = JSON.stringify({ version: 1, rules: [allow] })
  writeFileSync(file, text.padEnd(MAX_PERMISSION_RULES_FILE_BYTES))
  expect(await importRules(file)).toEqual([allow])
  writeFileSync(file, 'x'.repeat(MAX_PERMISSION_RULES_FILE_BYTES + 1))
  await expect(importRules(file)).rejects.toThrow('rules file too large (limit 524288 bytes)')
  expect(existsSync(file)).toBe(true)
})
