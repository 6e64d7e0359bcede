import {
  availableLanguages,
  BUNDLED_LANGUAGES,
  DEFAULT_LANGUAGE,
  i18n,
  PSEUDO_LANGUAGE,
  t,
} from '../shared/i18n'
import { resolveLanguage, SYSTEM_LANGUAGE } from '../shared/i18n/resolve-language'
import type { I18nEnvironment } from '../shared/types/system'

const BOOT_LANGUAGE_STORAGE_KEY = 'vell-desktop.boot-language'

export function bootLanguageFrom(stored: string | null | undefined): string {
  return stored && [...BUNDLED_LANGUAGES, PSEUDO_LANGUAGE].includes(stored)
    ? stored
    : DEFAULT_LANGUAGE
}

function readBootLanguage(): string {
  try {
    return bootLanguageFrom(localStorage.getItem(BOOT_LANGUAGE_STORAGE_KEY))
  } catch {
    return DEFAULT_LANGUAGE
  }
}

function rememberBootLanguage(code: string): void {
  try {
    localStorage.setItem(BOOT_LANGUAGE_STORAGE_KEY, code)
  } catch {
    // The next start then begins in the default language.
  }
}

function showLanguage(code: string): void {
  if (code !== i18n.language) void i18n.changeLanguage(code)
  document.documentElement.lang = code
}

export function applyBootLanguage(): void {
  showLanguage(readBootLanguage())
}

let environment: I18nEnvironment | undefined
let pending: Promise<I18nEnvironment> | undefined

export const loadedI18nEnvironment = (): I18nEnvironment | undefined => environment

export function loadI18nEnvironment(): Promise<I18nEnvironment> {
  pending ??= window.vellDesktop.i18n.getEnvironment().then(
    (answer) => {
      environment = answer
      return answer
    },
    (error) => {
      pending = undefined
      throw error
    },
  )
  return pending
}

export async function applyLanguageSetting(setting: string): Promise<void> {
  const { systemLanguages, pseudoLanguageEnabled } = await loadI18nEnvironment()
  const available = availableLanguages(pseudoLanguageEnabled)
  const code = resolveLanguage(setting, systemLanguages, available)
  showLanguage(code)
  rememberBootLanguage(code)
}

export interface LanguageOption {
  value: string
  label: string
}

function languageNativeName(code: string): string {
  return t('language.nativeName', { lng: code })
}

function languageNameInInterface(code: string): string | undefined {
  try {
    const names = new Intl.DisplayNames(i18n.language, { type: 'language', fallback: 'none' })
    return names.of(code)
  } catch {
    return undefined
  }
}

export function languageOptionLabel(code: string): string {
  const nativeName = languageNativeName(code)
  const name = languageNameInInterface(code)
  // Many languages write it small.
  const isNative = name?.toLocaleLowerCase(code) === nativeName.toLocaleLowerCase(code)
  return name === undefined || isNative
    ? nativeName
    : t('settings.language.optionLabel', { nativeName, name })
}

export function languagePickerOptions(environment: I18nEnvironment): LanguageOption[] {
  const available = availableLanguages(environment.pseudoLanguageEnabled)
  const system = resolveLanguage(SYSTEM_LANGUAGE, environment.systemLanguages, available)
  const { compare } = new Intl.Collator(i18n.language)
  return [
    {
      value: SYSTEM_LANGUAGE,
      label: t('settings.language.system', { language: languageNativeName(system) }),
    },
    ...available
      .map((code) => ({ value: code, label: languageOptionLabel(code) }))
      .sort((a, b) => compare(a.label, b.label)),
  ]
}
