import { inTurn } from '../../shared/in-turn'
import type { PermissionMode } from '../../shared/types/permissions'
import type { AppSettings, EngineSetting } from '../../shared/types/settings'
import { isRecord, isSameData, messageOf } from '../../shared/values'
import { appLog } from '../base/app-log'
import { check } from '../base/arguments'
import { handle } from '../base/handle'
import { loadAppSettings, saveAppSettings } from './app-settings'
import { applyLanguageSetting, getI18nEnvironment } from './language'

/** The settings that reach beyond their file. */
interface SettingsEffects {
  activeWorkspacePath(): string | undefined
  setVellExecutableOverride(path: string, engine: EngineSetting): void
  applyRunOnStartup(enabled: boolean): Promise<void>
  setTrayEnabled(enabled: boolean): void
  applyDictationShortcut(binding: string | null): void
  applyPermissionMode(mode: PermissionMode): void
}

async function applyStartupSettings(effects: SettingsEffects): Promise<void> {
  const settings = await loadAppSettings()
  effects.applyDictationShortcut(settings.shortcuts.globalDictation)
  await effects.applyRunOnStartup(Boolean(settings.runOnStartup))
}

export function registerSettingsHandlers(effects: SettingsEffects): void {
  const reach: [keys: (keyof AppSettings)[], apply: (settings: AppSettings) => unknown][] = [
    [['runOnStartup'], ({ runOnStartup }) => effects.applyRunOnStartup(runOnStartup)],
    [
      ['minimizeToTrayOnClose'],
      (settings) => effects.setTrayEnabled(settings.minimizeToTrayOnClose),
    ],
    [
      ['vellExecutablePath', 'vellEngine'],
      (settings) =>
        effects.setVellExecutableOverride(settings.vellExecutablePath, settings.vellEngine),
    ],
    [['permissionMode'], ({ permissionMode }) => effects.applyPermissionMode(permissionMode)],
    [['language'], ({ language }) => applyLanguageSetting(language)],
    [['shortcuts'], ({ shortcuts }) => effects.applyDictationShortcut(shortcuts.globalDictation)],
  ]
  let inForce: AppSettings | undefined

  /** The user edits the file by hand as well: what the page shows must be what counts. */
  async function loadInForce(saved: Partial<AppSettings> = {}) {
    const settings = await loadAppSettings(effects.activeWorkspacePath())
    const before = inForce ?? settings
    inForce = settings
    const isNew = (key: keyof AppSettings) =>
      key in saved || !isSameData(settings[key], before[key])
    const failedEffects: string[] = []
    for (const [keys, apply] of reach) {
      if (!keys.some(isNew)) continue
      try {
        await apply(settings)
      } catch (error) {
        appLog.warn('settings', `Saved, but not in force: ${keys.join(', ')}`, error)
        failedEffects.push(messageOf(error))
      }
    }
    return { settings, failedEffects }
  }

  // An older state must not be put in force after a newer one.
  const follow = inTurn()
  handle('settings:get-all', () => follow(async () => (await loadInForce()).settings))
  handle('settings:save', (partial) => {
    check(isRecord(partial), 'settings must be an object')
    return follow(async () => {
      await saveAppSettings(partial)
      const { settings, failedEffects } = await loadInForce(partial)
      return failedEffects.length > 0 ? { ...settings, failedEffects } : settings
    })
  })
  handle('i18n:get-environment', getI18nEnvironment)

  applyStartupSettings(effects).catch((error: unknown) => {
    console.error('[startup] Failed to apply startup settings:', error)
  })
}
