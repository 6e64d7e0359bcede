import { RESET_SETTINGS } from '../../../shared/settings/app-settings'
import type { PermissionScope } from '../../../shared/types/permissions'
import type { AppSettings } from '../../../shared/types/settings'
import { formatIpcError, inBackground } from '../../failures'
import { t } from '../../i18n'
import { useAppStore } from '../../store'
import type { PermissionRulesDraft } from '../../store/settings/app-settings'
import type { RulesProblem } from './form'
import { normalizedRules, validateRuleList } from './rules/rule-list'

const SCOPES: readonly PermissionScope[] = ['global', 'workspace']

/** What the screen tells after an attempt to save. */
export interface SaveOutcome {
  /** Everything that was sent is saved. */
  saved: boolean
  /** The settings are, whatever became of the rules. */
  areSettingsSaved: boolean
  error?: string
  rulesProblem?: RulesProblem
}

const NOT_SAVED = { saved: false, areSettingsSaved: false }

interface EditedRules {
  scope: PermissionScope
  draft: PermissionRulesDraft
  folder: string | undefined
}

/** The scopes with edits, each with the folder that they were made for. */
function editedRules(): EditedRules[] {
  const { permissionRulesDrafts, activeWorkspace } = useAppStore.getState()
  return SCOPES.flatMap((scope) => {
    const draft = permissionRulesDrafts[scope]
    const folder = scope === 'workspace' ? activeWorkspace?.path : undefined
    return draft ? [{ scope, draft, folder }] : []
  })
}

async function saveRules({ scope, draft, folder }: EditedRules): Promise<RulesProblem | null> {
  const { permissionRules } = window.vellDesktop
  const rules = normalizedRules(draft.rules)
  const answer = await permissionRules
    .set(scope, rules, folder, draft.basis)
    .catch((error) => ({ ok: false as const, error: formatIpcError(error) }))
  if (!answer.ok) {
    return {
      scope,
      text: t(`settings.permissionRules.saveError_${scope}`, { error: answer.error }),
    }
  }
  const { permissionRulesDrafts, setPermissionRulesDraft } = useAppStore.getState()
  const newer = permissionRulesDrafts[scope]
  if (newer?.basis === draft.basis) {
    // What was typed meanwhile changes what is written now.
    setPermissionRulesDraft(scope, newer === draft ? null : { ...newer, basis: rules })
  }
  return null
}

/** Saves the given settings at once. What is saved but has not come into force is told too. */
export async function saveNow(patch: Partial<AppSettings>): Promise<SaveOutcome> {
  try {
    const failedEffects = await useAppStore.getState().saveSettings(patch)
    return {
      saved: true,
      areSettingsSaved: true,
      ...(failedEffects.length > 0 && {
        error: t('settings.actions.effectFailed', { error: failedEffects.join(' ') }),
      }),
    }
  } catch (error) {
    return {
      ...NOT_SAVED,
      error: t('settings.actions.saveFailed', { error: formatIpcError(error) }),
    }
  }
}

/** Saves what was edited. Whatever is typed meanwhile stays for the next time. */
export async function saveSettingsForm(sizes: Partial<AppSettings>): Promise<SaveOutcome> {
  const edited = editedRules()
  for (const { scope, draft } of edited) {
    const text = validateRuleList(draft.rules)
    if (text) return { ...NOT_SAVED, rulesProblem: { scope, text } }
  }
  const { settingsDraft, settleSettingsDraft, loadSettings, loadAgentInstallInfo } =
    useAppStore.getState()
  const outcome = await saveNow({ ...settingsDraft, ...sizes })
  if (!outcome.saved) return outcome
  settleSettingsDraft(settingsDraft)
  await loadSettings()
  inBackground(loadAgentInstallInfo())
  for (const scope of edited) {
    const rulesProblem = await saveRules(scope)
    if (rulesProblem) return { ...outcome, saved: false, rulesProblem }
  }
  return outcome
}

/** Puts the defaults in force. The rules files stay as they are, and only their edits go. */
export async function resetSettings(): Promise<SaveOutcome> {
  const {
    settingsDraft,
    permissionRulesDrafts,
    settleSettingsDraft,
    settlePermissionRulesDraft,
    loadSettings,
  } = useAppStore.getState()
  const outcome = await saveNow(RESET_SETTINGS)
  if (!outcome.saved) return outcome
  settleSettingsDraft(settingsDraft)
  for (const scope of SCOPES) settlePermissionRulesDraft(scope, permissionRulesDrafts[scope])
  await loadSettings()
  return outcome
}
