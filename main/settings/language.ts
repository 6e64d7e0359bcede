import { app } from 'electron'
import { availableLanguages, i18n } from '../../shared/i18n'
import { resolveLanguage } from '../../shared/i18n/resolve-language'
import type { I18nEnvironment } from '../../shared/types/system'

const PSEUDO_LANGUAGE_ENV = 'VELL_DESKTOP_PSEUDO_LANGUAGE'
const PSEUDO_LANGUAGE_ENV_ON = '1'

export function isPseudoLanguageEnabled(): boolean {
  return process.env[PSEUDO_LANGUAGE_ENV] === PSEUDO_LANGUAGE_ENV_ON
}

export function getI18nEnvironment(): I18nEnvironment {
  return {
    systemLanguages: app.getPreferredSystemLanguages(),
    pseudoLanguageEnabled: isPseudoLanguageEnabled(),
  }
}

export function applyLanguageSetting(setting: string): void {
  const { systemLanguages, pseudoLanguageEnabled } = getI18nEnvironment()
  const available = availableLanguages(pseudoLanguageEnabled)
  const language = resolveLanguage(setting, systemLanguages, available)
  if (language !== i18n.language) void i18n.changeLanguage(language)
}
