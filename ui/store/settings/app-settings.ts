import { clampSidebarWidth } from '../../../shared/layout'
import type { PermissionRule, PermissionScope } from '../../../shared/types/permissions'
import type { AppSettings, SkillGroup } from '../../../shared/types/settings'
import { applyLanguageSetting } from '../../language'
import { applyThemeSettings, watchSystemTheme } from '../../model/themes/apply-theme'
import { rememberBootTheme } from '../../model/themes/boot-theme'
import { SYSTEM_THEME_ID, setUserThemes } from '../../model/themes/registry'
import { applyUiFont } from '../../model/themes/ui-font'
import type { Slice } from '../store'

export interface SettingsSlice {
  settings: AppSettings | null
  /** Unsaved edits of the settings screen; they count before the saved settings. */
  settingsDraft: Partial<AppSettings>
  /** Null where nothing is edited. */
  permissionRulesDrafts: Record<PermissionScope, PermissionRule[] | null>
  loadSettings: () => Promise<void>
  /** Saves the given settings; a failure reaches the caller. */
  saveSettings: (patch: Partial<AppSettings>) => Promise<void>
  setSettingsDraft: (patch: Partial<AppSettings>) => void
  setPermissionRulesDraft: (scope: PermissionScope, rules: PermissionRule[] | null) => void
  clearSettingsDraft: () => void
  updateSkillGroups: (change: (groups: SkillGroup[]) => SkillGroup[]) => Promise<void>
  saveSidebarWidth: (width: number) => Promise<void>
  toggleSessionGroupCollapsed: (projectPath: string) => Promise<void>
}

export const createSettingsSlice: Slice<SettingsSlice> = (set, get) => ({
  settings: null,
  settingsDraft: {},
  permissionRulesDrafts: { global: null, workspace: null },
  loadSettings: async () => {
    try {
      const settings = await window.vellDesktop.settings.getAll()
      set({ settings })
      await loadUserThemes()
      applyThemeSettings(settings)
      rememberBootTheme(settings)
      watchSystemTheme(() => {
        const { settingsDraft, settings: saved } = get()
        return settingsDraft.theme ?? saved?.theme ?? SYSTEM_THEME_ID
      })
      document.documentElement.style.fontSize = `${settings.fontSize}px`
      applyUiFont(settings.uiFontFamily)
      await applyLanguageSetting(settings.language)
    } catch {
      // What was applied so far stays; the page works with the defaults.
    }
  },
  saveSettings: async (patch) => set({ settings: await window.vellDesktop.settings.save(patch) }),
  setSettingsDraft: (patch) =>
    set(({ settingsDraft }) => ({ settingsDraft: { ...settingsDraft, ...patch } })),
  setPermissionRulesDraft: (scope, rules) =>
    set(({ permissionRulesDrafts }) =>
      permissionRulesDrafts[scope] === rules
        ? {}
        : { permissionRulesDrafts: { ...permissionRulesDrafts, [scope]: rules } },
    ),
  clearSettingsDraft: () =>
    set({ settingsDraft: {}, permissionRulesDrafts: { global: null, workspace: null } }),
  updateSkillGroups: async (change) => {
    const { settings } = get()
    if (!settings) return
    const skillGroups = change(settings.skillGroups)
    set({ settings: { ...settings, skillGroups } })
    try {
      const saved = await window.vellDesktop.settings.save({ skillGroups })
      // An answer to an older change must not undo a newer one.
      if (get().settings?.skillGroups === skillGroups) set({ settings: saved })
    } catch {
      await get().loadSettings()
    }
  },
  saveSidebarWidth: (width) => get().saveSettings({ sidebarWidth: clampSidebarWidth(width) }),
  toggleSessionGroupCollapsed: (projectPath) => {
    const collapsed = get().settings?.collapsedSessionGroups ?? []
    return get().saveSettings({
      collapsedSessionGroups: collapsed.includes(projectPath)
        ? collapsed.filter((path) => path !== projectPath)
        : [...collapsed, projectPath],
    })
  },
})

async function loadUserThemes(): Promise<void> {
  try {
    const { themes, warnings } = await window.vellDesktop.themes.list()
    for (const warning of warnings) console.warn(warning)
    setUserThemes(themes)
  } catch (error) {
    console.warn('[settings] user themes unavailable', error)
  }
}
