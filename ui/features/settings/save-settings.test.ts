import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import type { PermissionRule } from '../../../shared/types/permissions'
import { held, openStore, WORKSPACE } from '../../store/testing'

const rule: PermissionRule = { action: 'deny', tool: ' bash ', match: ' ' }
const draftOf = (...rules: PermissionRule[]) => ({ rules, basis: [] })

test('a save goes where it was meant, and takes nothing that came later', async () => {
  const [answer, release] = held({ ...DEFAULT_SETTINGS, showThinking: false })
  const { get, set, bridge, settle } = await openStore({
    'settings:save': answer,
    'permission-rules:set': () => ({ ok: true }),
  })
  const { saveSettingsForm } = await import('./save-settings')
  get().setSettingsDraft({ showThinking: false })
  get().setPermissionRulesDraft('workspace', draftOf(rule))
  const saved = saveSettingsForm({ fontSize: 18 })
  await settle()
  const others = draftOf({ ...rule, tool: 'edit' })
  set({ activeWorkspace: { ...WORKSPACE, id: 'w2', path: '/other' } })
  get().setPermissionRulesDraft('workspace', others)
  get().setSettingsDraft({ autoScroll: false })
  release()

  expect(await saved).toMatchObject({ saved: true })
  expect(bridge.callsTo('settings:save')).toEqual([[{ showThinking: false, fontSize: 18 }]])
  expect(bridge.callsTo('permission-rules:set')).toEqual([
    ['workspace', [{ action: 'deny', tool: 'bash' }], '/project', []],
  ])
  expect(get().settingsDraft).toEqual({ autoScroll: false })
  expect(get().permissionRulesDrafts.workspace).toBe(others)
})

test('a rule that was typed on while it was saved replaces what was saved', async () => {
  const [answer, release] = held({ ok: true as const })
  const { get, bridge, settle } = await openStore({
    'settings:save': () => DEFAULT_SETTINGS,
    'permission-rules:set': answer,
  })
  const { saveSettingsForm } = await import('./save-settings')
  const typed = (match: string): PermissionRule => ({ action: 'deny', tool: 'bash', match })
  const draft = { rules: [typed('rm')], basis: [typed('mv')] }
  get().setPermissionRulesDraft('global', draft)
  const save = async (meanwhile = () => {}) => {
    const saved = saveSettingsForm({})
    await settle()
    meanwhile()
    release()
    await saved
  }
  await save(() => get().setPermissionRulesDraft('global', { ...draft, rules: [typed('rm *')] }))
  await save()
  expect(bridge.callsTo('permission-rules:set')).toEqual([
    ['global', [typed('rm')], undefined, [typed('mv')]],
    ['global', [typed('rm *')], undefined, [typed('rm')]],
  ])
  expect(get().permissionRulesDrafts.global).toBeNull()
})

test('a rule without a tool keeps everything from being saved', async () => {
  const { get, bridge } = await openStore()
  const { saveSettingsForm } = await import('./save-settings')
  get().setPermissionRulesDraft('workspace', draftOf(rule, { ...rule, tool: ' ' }))
  expect(await saveSettingsForm({ fontSize: 18 })).toMatchObject({
    areSettingsSaved: false,
    rulesProblem: { scope: 'workspace', text: expect.stringMatching(/^Rule 2: /) },
  })
  expect(bridge.callsTo('settings:save')).toEqual([])
})

test('rules that are refused stay to be saved again, after the settings', async () => {
  const { get } = await openStore({
    'settings:save': () => ({ ...DEFAULT_SETTINGS, failedEffects: ['no tray'] }),
    'permission-rules:set': () => ({ ok: false, error: 'disk full' }),
  })
  const { saveSettingsForm } = await import('./save-settings')
  get().setPermissionRulesDraft('global', draftOf(rule))
  expect(await saveSettingsForm({})).toMatchObject({
    saved: false,
    areSettingsSaved: true,
    error: expect.stringContaining('no tray'),
    rulesProblem: { scope: 'global', text: expect.stringContaining('disk full') },
  })
  expect(get().permissionRulesDrafts.global).toEqual(draftOf(rule))
})
