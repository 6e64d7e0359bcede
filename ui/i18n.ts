import {
  createContext,
  createElement,
  type ReactNode,
  useContext,
  useSyncExternalStore,
} from 'react'
import { i18n, NAMESPACE, SOURCE_LANGUAGE, type Translate, translateIn } from '../shared/i18n'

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

/** The language that texts are read in: English where the chosen one has none of its own yet. */
export function textLanguage(chosen = i18n.language): string {
  const texts = i18n.getResourceBundle(chosen, NAMESPACE) ?? {}
  return Object.keys(texts).length > 0 ? chosen : SOURCE_LANGUAGE
}

/**
 * `t` changes with the language, so that memoised texts that depend on it follow. Dates and numbers
 * are written in `language`, that of the texts around them.
 */
export function useTranslation(): { t: Translate; language: string } {
  const chosen = useContext(Language) ?? i18n.language
  return {
    t: translateIn(chosen),
    // Few views ask for it.
    get language() {
      return textLanguage(chosen)
    },
  }
}
