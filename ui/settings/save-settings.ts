import { PAGE_DEFAULT_SETTINGS } from '../../shared/settings'
import type { PermissionRule, PermissionScope } from '../../shared/types/permissions'
import { formatIpcError, inBackground } from '../failures'
import { t } from '../i18n'
import { useAppStore } from '../store'
import type { RulesProblem, SettingsForm } from './form'
import { normalizedRules, validateRuleList } from './rules/rule-list'

const SCOPES: readonly PermissionScope[] = ['global', 'workspace']

/** What the screen tells after an attempt to save. */
export interface SaveOutcome {
  /** Everything that was sent is saved. */
  saved: boolean
  error?: string
  rulesProblem?: RulesProblem
}

interface EditedRules {
  scope: PermissionScope
  rules: PermissionRule[]
  folder: string | undefined
}

/** The scopes with edits, each with the folder that they were made for. */
function editedRules(): EditedRules[] {
  const { permissionRulesDrafts, activeWorkspace } = useAppStore.getState()
  return SCOPES.flatMap((scope) => {
    const rules = permissionRulesDrafts[scope]
    const folder = scope === 'workspace' ? activeWorkspace?.path : undefined
    return rules ? [{ scope, rules, folder }] : []
  })
}

async function saveRules({ scope, rules, folder }: EditedRules): Promise<RulesProblem | null> {
  const { permissionRules } = window.vellDesktop
  const answer = await permissionRules
    .set(scope, normalizedRules(rules), folder)
    .catch((error) => ({ ok: false as const, error: formatIpcError(error) }))
  if (!answer.ok) {
    return {
      scope,
      text: t(`settings.permissionRules.saveError_${scope}`, { error: answer.error }),
    }
  }
  const { permissionRulesDrafts, setPermissionRulesDraft } = useAppStore.getState()
  if (permissionRulesDrafts[scope] === rules) setPermissionRulesDraft(scope, null)
  return null
}

/** Saves what was edited. Whatever is typed meanwhile stays for the next time. */
export async function saveSettingsForm(sizes: SettingsForm['sizes']): Promise<SaveOutcome> {
  const edited = editedRules()
  for (const { scope, rules } of edited) {
    const text = validateRuleList(rules)
    if (text) return { saved: false, rulesProblem: { scope, text } }
  }
  const { settingsDraft, saveSettings, settleSettingsDraft, loadSettings, loadAgentInstallInfo } =
    useAppStore.getState()
  let failedEffects: string[]
  try {
    failedEffects = await saveSettings({ ...settingsDraft, ...sizes })
  } catch (error) {
    const reason = { error: formatIpcError(error) }
    return { saved: false, error: t('settings.actions.saveFailed', reason) }
  }
  settleSettingsDraft(settingsDraft)
  await loadSettings()
  inBackground(loadAgentInstallInfo())
  for (const scope of edited) {
    const rulesProblem = await saveRules(scope)
    if (rulesProblem) return { saved: false, rulesProblem }
  }
  return { saved: true, ...effectsNotice(failedEffects) }
}

export async function resetSettings(): Promise<SaveOutcome> {
  const { saveSettings, clearSettingsDraft, loadSettings } = useAppStore.getState()
  try {
    const failedEffects = await saveSettings(PAGE_DEFAULT_SETTINGS)
    clearSettingsDraft()
    await loadSettings()
    return { saved: true, ...effectsNotice(failedEffects) }
  } catch (error) {
    const reason = { error: formatIpcError(error) }
    return { saved: false, error: t('settings.actions.saveFailed', reason) }
  }
}

const effectsNotice = (failedEffects: string[]) =>
  failedEffects.length > 0 && {
    error: t('settings.actions.effectFailed', { error: failedEffects.join(' ') }),
  }
