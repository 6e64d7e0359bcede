import type { ThemeSettings } from '../../../model/themes/registry'
import { useAppStore } from '../../../store'
import { chooseThemes } from './theme-choice'

const WITHOUT_IT: ThemeSettings = {
  theme: 'dark',
  systemLightTheme: 'light',
  systemDarkTheme: 'dark',
}
const KEYS = Object.keys(WITHOUT_IT) as (keyof ThemeSettings)[]

/** What of the settings names the theme, changed to another one or to what stands in for it. */
function renamed(settings: Partial<ThemeSettings>, from: string, to: string | null) {
  const named = KEYS.filter((key) => settings[key] === from)
  return Object.fromEntries(named.map((key) => [key, to ?? WITHOUT_IT[key]]))
}

/** For a theme whose file goes: no saved or drafted setting may name it afterwards. */
export async function leaveTheme(from: string, to: string | null): Promise<void> {
  const { settings, saveSettings } = useAppStore.getState()
  const saved = renamed(settings ?? {}, from, to)
  if (Object.keys(saved).length > 0) await saveSettings(saved)
  chooseThemes(renamed(useAppStore.getState().settingsDraft, from, to))
}
