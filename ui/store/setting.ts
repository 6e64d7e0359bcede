import { PAGE_DEFAULT_SETTINGS } from '../../shared/settings'
import type { AppSettings } from '../../shared/types/settings'
import type { AppStore } from './store'

type PageSetting = keyof typeof PAGE_DEFAULT_SETTINGS

/** The setting in force: unsaved edits of the settings screen count at once. */
export function settingOf<Key extends PageSetting>(
  { settingsDraft, settings }: Pick<AppStore, 'settingsDraft' | 'settings'>,
  key: Key,
): AppSettings[Key] {
  const defaults: Pick<AppSettings, PageSetting> = PAGE_DEFAULT_SETTINGS
  return settingsDraft[key] ?? settings?.[key] ?? defaults[key]
}
