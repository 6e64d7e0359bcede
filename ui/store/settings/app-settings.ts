import { inTurn } from '../../../shared/in-turn'
import { clampSidebarWidth } from '../../../shared/settings/layout'
import { SYSTEM_THEME_ID } from '../../../shared/themes/builtin-themes'
import type { PermissionRule, PermissionScope } from '../../../shared/types/permissions'
import type { AppSettings, SkillGroup } from '../../../shared/types/settings'
import { isSameData } from '../../../shared/values'
import { inBackground } from '../../failures'
import { applyLanguageSetting, loadI18nEnvironment } from '../../language'
import { applyThemeSettings, watchSystemTheme } from '../../model/themes/apply-theme'
import { rememberBootTheme } from '../../model/themes/boot-theme'
import { applyUiFont } from '../../model/themes/ui-font'
import { createStaleGuard } from '../stale-guard'
import type { Slice } from '../store'
import { loadUserThemes } from './user-themes'

export interface PermissionRulesDraft {
  rules: PermissionRule[]
  /** What the file held when the editing began. */
  basis: PermissionRule[]
}

export interface SettingsSlice {
  settings: AppSettings | null
  /** Unsaved edits of the settings screen; they count before the saved settings. */
  settingsDraft: Partial<AppSettings>
  /** Null where nothing is edited. */
  permissionRulesDrafts: Record<PermissionScope, PermissionRulesDraft | null>
  loadSettings: () => Promise<void>
  /**
   * Saves the given settings; a failure reaches the caller. Answers what is saved but could not be
   * put in force.
   */
  saveSettings: (patch: Partial<AppSettings>) => Promise<string[]>
  setSettingsDraft: (patch: Partial<AppSettings>) => void
  setPermissionRulesDraft: (scope: PermissionScope, draft: PermissionRulesDraft | null) => void
  /** Ends those drafts that are still what was saved. */
  settleSettingsDraft: (saved: Partial<AppSettings>) => void
  settlePermissionRulesDraft: (scope: PermissionScope, saved: PermissionRulesDraft | null) => void
  updateSkillGroups: (change: (groups: SkillGroup[]) => SkillGroup[]) => Promise<void>
  saveSidebarWidth: (width: number) => Promise<void>
  toggleSessionGroupCollapsed: (projectPath: string) => Promise<void>
}

const skillGroupChanges = createStaleGuard()
const toggleInTurn = inTurn()

export const createSettingsSlice: Slice<SettingsSlice> = (set, get) => ({
  settings: null,
  settingsDraft: {},
  permissionRulesDrafts: { global: null, workspace: null },
  loadSettings: async () => {
    try {
      // Asked for ahead of its use, so that nothing here waits for another answer first.
      inBackground(loadI18nEnvironment())
      const known = get().settings
      const [stored] = await Promise.all([window.vellDesktop.settings.getAll(), loadUserThemes()])
      // What was saved meanwhile is newer.
      if (get().settings === known && !isSameData(known, stored)) set({ settings: stored })
      const settings = get().settings ?? stored
      // What the settings screen shows of its edits stays in force.
      const shown = { ...settings, ...get().settingsDraft }
      applyThemeSettings(shown)
      rememberBootTheme(settings)
      watchSystemTheme(() => {
        const { settingsDraft, settings: saved } = get()
        return settingsDraft.theme ?? saved?.theme ?? SYSTEM_THEME_ID
      })
      document.documentElement.style.fontSize = `${shown.fontSize}px`
      applyUiFont(shown.uiFontFamily)
      await applyLanguageSetting(settings.language)
    } catch {
      // What was applied so far stays; the page works with the defaults.
    }
  },
  saveSettings: async (patch) => {
    const { failedEffects = [], ...settings } = await window.vellDesktop.settings.save(patch)
    set({ settings })
    return failedEffects
  },
  setSettingsDraft: (patch) =>
    set(({ settingsDraft }) => ({ settingsDraft: { ...settingsDraft, ...patch } })),
  setPermissionRulesDraft: (scope, draft) =>
    set(({ permissionRulesDrafts }) =>
      permissionRulesDrafts[scope] === draft
        ? {}
        : { permissionRulesDrafts: { ...permissionRulesDrafts, [scope]: draft } },
    ),
  settleSettingsDraft: (saved) =>
    set(({ settingsDraft }) => ({
      settingsDraft: Object.fromEntries(
        Object.entries(settingsDraft).filter(
          ([key, value]) => value !== saved[key as keyof AppSettings],
        ),
      ),
    })),
  settlePermissionRulesDraft: (scope, saved) => {
    if (get().permissionRulesDrafts[scope] === saved) get().setPermissionRulesDraft(scope, null)
  },
  updateSkillGroups: async (change) => {
    const { settings } = get()
    if (!settings) return
    const isLatest = skillGroupChanges.begin()
    const skillGroups = change(settings.skillGroups)
    set({ settings: { ...settings, skillGroups } })
    try {
      const saved = await window.vellDesktop.settings.save({ skillGroups })
      // An answer to an older change must not undo a newer one.
      if (isLatest()) set({ settings: saved })
    } catch {
      await get().loadSettings()
    }
  },
  saveSidebarWidth: async (width) => {
    await get().saveSettings({ sidebarWidth: clampSidebarWidth(width) })
  },
  toggleSessionGroupCollapsed: async (projectPath) => {
    // Each starts from what the one before has saved, or would undo it.
    await toggleInTurn(() => {
      const collapsed = get().settings?.collapsedSessionGroups ?? []
      return get().saveSettings({
        collapsedSessionGroups: collapsed.includes(projectPath)
          ? collapsed.filter((path) => path !== projectPath)
          : [...collapsed, projectPath],
      })
    })
  },
})
