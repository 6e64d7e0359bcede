import { join } from 'node:path'
import {
  getCanonicalUserDataDir,
  getExternalGuiDataDir,
  getLegacyGuiDataDirs,
} from '../main/base/data-dir'
import { readIfThere } from '../main/base/exists'
import { availableLanguages, DEFAULT_LANGUAGE, SOURCE_LANGUAGE, translateIn } from '../shared/i18n'
import { resolveLanguage } from '../shared/i18n/resolve-language'
import { normalizeStoredSettings } from '../shared/settings/app-settings'
import { parseRecord } from '../shared/values'
import { defaultPath } from '../shell/app-paths'
import { systemLanguages } from '../shell/system-languages'

/** From where the application takes its settings: its own file, the backup, an older version's. */
async function storedSettings(): Promise<Record<string, unknown>> {
  const external = getExternalGuiDataDir()
  const appDataDir = defaultPath('appData', '')
  const folders = external
    ? [external]
    : [getCanonicalUserDataDir(appDataDir), ...getLegacyGuiDataDirs({ appDataDir })]
  const read = (path: string) => readIfThere(path).catch(() => '')
  for (const file of folders.map((folder) => join(folder, 'settings.json'))) {
    const text = await read(file)
    if (text === null) continue
    return parseRecord(text) ?? parseRecord((await read(`${file}.bak`)) ?? '') ?? {}
  }
  return {}
}

/** The way out of Chinese for whoever can't read it; null when the start is in another language. */
export async function languageHint(): Promise<string | null> {
  const available = availableLanguages(process.env.VELL_DESKTOP_PSEUDO_LANGUAGE === '1')
  const { language } = normalizeStoredSettings(await storedSettings(), available)
  if (resolveLanguage(language, systemLanguages(), available) !== DEFAULT_LANGUAGE) return null
  const [t, english] = [translateIn(DEFAULT_LANGUAGE), translateIn(SOURCE_LANGUAGE)]
  const steps = [
    `${t('common.settings')} (the gear)`,
    t('settings.language.labelWithEnglish', {
      label: t('settings.language.label'),
      english: english('settings.language.label'),
    }),
    english('language.nativeName'),
    `${t('settings.actions.save')} (Save)`,
  ]
  return `It starts in Chinese. For English: ${steps.join(' > ')}.`
}
