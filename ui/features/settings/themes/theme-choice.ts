import type { ThemeEntry } from '../../../../shared/types/themes'
import { applyThemeSettings } from '../../../model/themes/apply-theme'
import { registerThemes, type ThemeSettings } from '../../../model/themes/registry'
import { useAppStore } from '../../../store'
import { settingOf } from '../../../store/settings/setting'

/** The choice of themes as the screen drafts it. */
export function themeSettings(): ThemeSettings {
  const state = useAppStore.getState()
  return {
    theme: settingOf(state, 'theme'),
    systemLightTheme: settingOf(state, 'systemLightTheme'),
    systemDarkTheme: settingOf(state, 'systemDarkTheme'),
  }
}

/** Drafts a choice of themes, and shows it at once. */
export function chooseThemes(change: Partial<ThemeSettings>): void {
  applyThemeSettings({ ...themeSettings(), ...change })
  useAppStore.getState().setSettingsDraft(change)
}

/** Shows the theme that somebody waited for, unless they chose another one meanwhile. */
export function beginThemeArrival(): (entry: ThemeEntry) => void {
  const { theme: chosen } = themeSettings()
  return (entry) => {
    registerThemes([entry])
    if (themeSettings().theme === chosen) chooseThemes({ theme: entry.id })
  }
}
