import type { PermissionMode } from '../../shared/types/permissions'
import type { EngineSetting } from '../../shared/types/settings'
import { isRecord } from '../../shared/values'
import { check } from '../base/arguments'
import { handle } from '../base/handle'
import { loadAppSettings, saveAppSettings } from './app-settings'
import { applyLanguageSetting, getI18nEnvironment } from './language'

/** The settings that reach beyond their file. */
export interface SettingsEffects {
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
    if ('runOnStartup' in partial) await effects.applyRunOnStartup(Boolean(partial.runOnStartup))
    if ('minimizeToTrayOnClose' in partial) {
      effects.setTrayEnabled(Boolean(partial.minimizeToTrayOnClose))
    }
    const settings = await load()
    if ('vellExecutablePath' in partial || 'vellEngine' in partial) {
      effects.setVellExecutableOverride(settings.vellExecutablePath, settings.vellEngine)
    }
    if ('permissionMode' in partial) effects.applyPermissionMode(settings.permissionMode)
    if ('language' in partial) applyLanguageSetting(settings.language)
    if ('shortcuts' in partial) effects.applyDictationShortcut(settings.shortcuts.globalDictation)
    return settings
  })
  handle('i18n:get-environment', getI18nEnvironment)

  applyStartupSettings(effects).catch((error: unknown) => {
    console.error('[startup] Failed to apply startup settings:', error)
  })
}
