import { createElement, type ReactNode } from 'react'
import { I18nextProvider, useTranslation as useI18next } from 'react-i18next'
import { i18n, type Translate, translateIn } from '../shared/i18n'

export { i18n, type TextKey, type TextValues, type Translate, t } from '../shared/i18n'
export { RichText } from './rich-text'

export function I18nProvider({ children }: { children: ReactNode }) {
  return createElement(I18nextProvider, { i18n }, children)
}

/** `t` changes with the language, so that memoised texts that depend on it follow. */
export function useTranslation(): { t: Translate; i18n: typeof i18n } {
  useI18next()
  return { t: translateIn(i18n.language), i18n }
}
