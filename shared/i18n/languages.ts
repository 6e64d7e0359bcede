import english from '../../locales/en'
import russian from '../../locales/ru'
import turkish from '../../locales/tr'
import ukrainian from '../../locales/uk'
import chinese from '../../locales/zh-Hans'
import type { CatalogueTree } from './keys'

export const SOURCE_LANGUAGE = 'en'
export const DEFAULT_LANGUAGE = 'zh-Hans'
export const PSEUDO_LANGUAGE = 'en-XA'
export const NAMESPACE = 'translation'

export const LANGUAGE_RESOURCES: Record<string, { [NAMESPACE]: CatalogueTree }> = {
  en: { [NAMESPACE]: english },
  ru: { [NAMESPACE]: russian },
  tr: { [NAMESPACE]: turkish },
  uk: { [NAMESPACE]: ukrainian },
  'zh-Hans': { [NAMESPACE]: chinese },
}

export const BUNDLED_LANGUAGES = Object.keys(LANGUAGE_RESOURCES)

export function availableLanguages(pseudoEnabled: boolean): string[] {
  return pseudoEnabled ? [...BUNDLED_LANGUAGES, PSEUDO_LANGUAGE] : [...BUNDLED_LANGUAGES]
}
