import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { joinPracticeInternet } from '../../../dev/practice-site/internet.js'
import { type PracticeSite, startPracticeSite } from '../../../dev/practice-site/site'
import { writeItem } from './folder-store'
import { createTeamPromptLibrary } from './prompt-library'
import {
  normalizeTeamRole,
  parseTeamRoleImport,
  teamRoleExportFileName,
  validateTeamRole,
} from './roles'
import { normalizeTeamSquad, validateSquadSave } from './squads'
import { deleteTeamRoleFiles, listTeamRoles, writeTeamRoleFiles } from './stores'

const ID = '0b0f6c1e-0000-4000-8000-000000000001'
const OTHER = '0b0f6c1e-0000-4000-8000-000000000002'
const codes = (issues: { code: string; detail?: string }[]) =>
  issues.map(({ code, detail }) => (detail === undefined ? code : `${code}:${detail}`))

test('any value becomes a whole role, and what was dropped is told', () => {
  const { role, issues } = normalizeTeamRole({
    name: ' QA ',
    tools: ['Read', 'read', ' read ', 1],
    skills: [null, 'a'],
    thinking: 'High',
    contextMode: null,
    workspaceMode: 'cloud',
  })
  expect(role).toMatchObject({ name: 'QA', tools: ['read'], skills: ['a'], thinking: null })
  expect(codes(issues)).toEqual([
    'toolNotInVocabulary:Read',
    'toolNotInVocabulary',
    'skillInvalid',
    'thinkingUnknown:High',
    'workspaceModeUnknown:cloud',
  ])
})

test.each([
  [{ id: 'x', name: '' }, ['idInvalid:x', 'idMutable:x', 'nameRequired']],
  [{ name: 'a/b' }, ['nameInvalid:a/b']],
  [{ name: 'a'.repeat(61) }, [`nameInvalid:${'a'.repeat(61)}`]],
  [{ name: 'qa' }, ['nameDuplicate:qa']],
  [{ model: 'openai/' }, ['modelInvalid:openai/']],
  [{ skills: ['rpc:x', '/gone'] }, ['skillRpcPseudoPath', 'skillNotListed:/gone']],
  [{ tools: ['find', 'ls', 'glob'] }, []],
])('a role with %j has the issues %j', (change, expected) => {
  const { role } = normalizeTeamRole({ id: ID, name: 'Mine', ...change })
  const otherRoles = [normalizeTeamRole({ id: OTHER, name: 'QA' }).role]
  const context = { otherRoles, listedSkillPaths: [], idFromDirectory: ID }
  expect(codes(validateTeamRole(role, context))).toEqual(expected)
})

test('roles travel as files, their own and bare ones', () => {
  const role = { name: 'a/b c' }
  const wrapped = { kind: 'vell-corvane/team-role', version: 1, role, prompt: 'Hi' }
  expect(parseTeamRoleImport(wrapped)).toMatchObject({ ok: true, prompt: 'Hi' })
  expect(parseTeamRoleImport(role)).toMatchObject({ ok: true, prompt: null })
  for (const one of [
    { ...wrapped, version: 2 },
    { ...role, version: 2 },
  ]) {
    expect(parseTeamRoleImport(one)).toEqual({ ok: false, code: 'unsupportedVersion' })
  }
  expect(parseTeamRoleImport([])).toEqual({ ok: false, code: 'notRoleFile' })
  expect(teamRoleExportFileName({ id: ID, name: 'a/b c' })).toBe('a-b-c.team-role.json')
})

test('older squads list their roles alone; unknown values fall back', () => {
  const legacy = normalizeTeamSquad({ members: [5], roles: [ID, ID, 3], style: '  ' })
  expect(legacy.squad.members).toEqual(
    [ID, ID].map((roleId) => ({ roleId, permission: 'readOnly' })),
  )
  expect(codes(legacy.issues)).toEqual(['roleInvalid', 'roleInvalid', 'styleUnknown:  '])
  const members = [{ roleId: ID, permission: 'admin' }]
  const { squad, issues } = normalizeTeamSquad({ members, style: 'Soviet', autoSummarize: false })
  expect(squad).toMatchObject({ style: 'soviet', autoSummarize: false, workspacePath: '' })
  expect(codes(issues)).toEqual(['permissionUnknown:admin'])
})

test('a squad is saved only with roles and a folder that exist', async () => {
  const context = { otherSquads: [], roleIds: [ID] }
  const squad = { id: OTHER, name: 'Backend', members: [{ roleId: ID }, { roleId: OTHER }] }
  const check = async (workspacePath: string) =>
    codes((await validateSquadSave({ ...squad, workspacePath }, context)).issues)
  expect(await check(tmpdir())).toEqual([`roleUnknown:${OTHER}`])
  expect(await check('projects/x')).toContain('workspaceInvalid:projects/x')
  await expect(validateSquadSave([], context)).rejects.toThrow('team must be an object')
})

test('one bad folder hides no role, and no path leads out', async () => {
  const root = mkdtempSync(join(tmpdir(), 'teams-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  expect(await listTeamRoles(root)).toEqual({ roles: [], problems: [] })
  const { role } = normalizeTeamRole({ id: ID, name: 'Écrivain' })
  await writeTeamRoleFiles(root, role, 'Write.')
  await writeTeamRoleFiles(root, { ...role, id: OTHER, name: 'Zoe' }, '')
  const broken = { upper: ID.toUpperCase(), empty: ID.replace('1', '3'), old: ID.replace('1', '4') }
  for (const name of Object.values(broken)) mkdirSync(join(root, '_roles', name))
  writeFileSync(join(root, '_roles', broken.old, 'role.json'), '{"version":2}')
  // No text can be made of it.
  const odd = { version: 1, name: 'Z'.repeat(2e6), thinking: { toString: 1, valueOf: 1 } }
  writeFileSync(join(root, '_roles', OTHER, 'role.json'), JSON.stringify(odd))
  const { roles, problems } = await listTeamRoles(root)
  expect(roles.map(({ name }) => name)).toEqual(['Écrivain', 'Z'.repeat(1000)])
  expect(problems.map(({ code }) => code).sort()).toEqual([
    'invalidRoleDirectory',
    'missingRoleFile',
    'unsupportedVersion',
  ])
  await expect(writeTeamRoleFiles(root, { ...role, id: '../x' }, '')).rejects.toThrow('invalid')
  expect(await deleteTeamRoleFiles(root, '..')).toBe(false)
  expect(await deleteTeamRoleFiles(root, ID)).toBe(true)
  expect(readFileSync(join(root, '_roles', OTHER, 'prompt.md'), 'utf8')).toBe('')

  const unread = join(root, '_roles', broken.old)
  writeFileSync(join(unread, 'prompt.md'), 'An hour of work.')
  await writeTeamRoleFiles(root, { ...role, id: broken.old }, '')
  const kept = readdirSync(unread).filter((name) => /damaged/.test(name))
  expect(kept.map((name) => readFileSync(join(unread, name), 'utf8')).sort()).toEqual([
    'An hour of work.',
    '{"version":2}',
  ])
})

let site: PracticeSite
const ORIGIN = 'https://roles.vell-corvane.example'
beforeAll(async () => {
  site = await startPracticeSite()
  const leave = joinPracticeInternet(site)
  return async () => {
    leave()
    await site.close()
  }
})

test('of a new item that could not be written nothing stays', async () => {
  const root = mkdtempSync(join(tmpdir(), 'line-up-'))
  const kind = { fileName: 'role.json', noun: 'Role' as const, normalize: () => item }
  const item = { id: ID, name: 'a', description: '' }
  const save = (beside = {}) => writeItem(root, item, kind, beside)
  const unwritable = { 'prompt.md': 'text', 'prompt.md/more': 'no folder' }
  await expect(save(unwritable)).rejects.toThrow()
  expect(readdirSync(root)).toEqual([])
  await save()
  await expect(save(unwritable)).rejects.toThrow()
  expect(readFileSync(join(root, ID, 'role.json'), 'utf8')).toContain(ID)
})

test('the library is asked once in ten minutes, and speaks the language of the interface', async () => {
  let now = 0
  const library = createTeamPromptLibrary({ now: () => now, language: () => 'zh-Hans' })
  const [first] = await Promise.all([library.catalog(), library.catalog(true)])
  expect(first).toMatchObject([{ id: 'careful-reviewer', categoryName: '工程' }, {}])
  expect(first[0]).not.toHaveProperty('apiPath')
  now = 599_999
  expect((await library.role('test-writer')).prompt).toMatch(/^# Test writer\n/)
  const catalogs = () => site.requests.filter((url) => url.endsWith('/roles.json')).length
  expect(catalogs()).toBe(1)
  now = 600_000
  await library.catalog()
  expect(catalogs()).toBe(2)
  await expect(library.role('gone')).rejects.toThrow('does not have that role any more')
})

test('what the library sends is bounded, and comes from nowhere else', async () => {
  const path = `${ORIGIN}/api/roles.json`
  const ask = () => createTeamPromptLibrary().catalog()
  site.serve(path, (_, response) => {
    response.writeHead(302, { location: 'https://themes.vell-corvane.example/index.json' }).end()
  })
  await expect(ask()).rejects.toThrow(`Could not reach the role library at ${ORIGIN}`)
  expect(site.requests).not.toContain('https://themes.vell-corvane.example/index.json')
  site.serve(path, (_, response) => {
    response.writeHead(302, { location: 'http://[' }).end()
  })
  await expect(ask()).rejects.toThrow(`Could not reach the role library at ${ORIGIN}`)
  site.serve(path, ' '.repeat(4 * 1024 * 1024 + 1))
  await expect(ask()).rejects.toThrow('too much data (limit 4194304 bytes)')
  site.serve(path, '{"roles":[{"id":"a","name":"A","apiUrl":"/api/roles/../secret.json"}]}')
  await expect(ask()).rejects.toThrow('something unreadable')
})
