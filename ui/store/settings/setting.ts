import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import type { AppSettings } from '../../../shared/types/settings'
import type { AppStore } from '../store'

/** The setting in force: unsaved edits of the settings screen count at once. */
export function settingOf<Key extends keyof AppSettings>(
  { settingsDraft, settings }: Pick<AppStore, 'settingsDraft' | 'settings'>,
  key: Key,
): AppSettings[Key] {
  return settingsDraft[key] ?? settings?.[key] ?? DEFAULT_SETTINGS[key]
}
