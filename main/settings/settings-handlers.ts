import type { PermissionMode } from '../../shared/types/permissions'
import type { AppSettings, EngineSetting } from '../../shared/types/settings'
import { isRecord, messageOf } from '../../shared/values'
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
  const load = () => loadAppSettings(effects.activeWorkspacePath())

  handle('settings:get-all', load)
  handle('settings:save', async (partial) => {
    check(isRecord(partial), 'settings must be an object')
    await saveAppSettings(partial)
    const settings = await load()
    const failedEffects: string[] = []
    const follow = async (keys: (keyof AppSettings)[], apply: () => unknown) => {
      if (!keys.some((key) => key in partial)) return
      try {
        await apply()
      } catch (error) {
        appLog.warn('settings', `Saved, but not in force: ${keys.join(', ')}`, error)
        failedEffects.push(messageOf(error))
      }
    }
    await follow(['runOnStartup'], () => effects.applyRunOnStartup(settings.runOnStartup))
    await follow(['minimizeToTrayOnClose'], () =>
      effects.setTrayEnabled(settings.minimizeToTrayOnClose),
    )
    await follow(['vellExecutablePath', 'vellEngine'], () =>
      effects.setVellExecutableOverride(settings.vellExecutablePath, settings.vellEngine),
    )
    await follow(['permissionMode'], () => effects.applyPermissionMode(settings.permissionMode))
    await follow(['language'], () => applyLanguageSetting(settings.language))
    await follow(['shortcuts'], () =>
      effects.applyDictationShortcut(settings.shortcuts.globalDictation),
    )
    return failedEffects.length > 0 ? { ...settings, failedEffects } : settings
  })
  handle('i18n:get-environment', getI18nEnvironment)

  applyStartupSettings(effects).catch((error: unknown) => {
    console.error('[startup] Failed to apply startup settings:', error)
  })
}
