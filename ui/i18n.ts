import {
  createContext,
  createElement,
  type ReactNode,
  useContext,
  useSyncExternalStore,
} from 'react'
import { i18n, type Translate, translateIn } from '../shared/i18n'

export { i18n, type TextKey, type TextValues, type Translate, t } from '../shared/i18n'

const Language = createContext<string | undefined>(undefined)

function subscribe(listener: () => void): () => void {
  i18n.on('languageChanged', listener)
  return () => i18n.off('languageChanged', listener)
}

const currentLanguage = () => i18n.language

/** Follows the language once for all texts within, of which a long conversation has thousands. */
export function I18nProvider({ children }: { children: ReactNode }) {
  const language = useSyncExternalStore(subscribe, currentLanguage, currentLanguage)
  return createElement(Language, { value: language }, children)
}

/**
 * `t` changes with the language, so that memoised texts that depend on it follow. Dates and numbers
 * are written in `language`.
 */
export function useTranslation(): { t: Translate; language: string } {
  const language = useContext(Language) ?? i18n.language
  return { t: translateIn(language), language }
}
