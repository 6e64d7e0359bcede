import { createInstance } from 'i18next'
import english from '../../locales/en'
import type { CatalogueTree, TextKey } from './keys'
import { LANGUAGE_RESOURCES, NAMESPACE, PSEUDO_LANGUAGE, SOURCE_LANGUAGE } from './languages'
import { pseudoLocalizeTree } from './pseudo'

export type { TextKey } from './keys'
export * from './languages'

/** `count` selects the plural form, `lng` another language than the current one. */
export type TextValues = Record<string, string | number>
export type Translate = (key: TextKey, values?: TextValues) => string

let pseudoCatalogue: CatalogueTree | undefined

export const i18n = createInstance({
  lng: SOURCE_LANGUAGE,
  fallbackLng: SOURCE_LANGUAGE,
  load: 'currentOnly',
  ns: NAMESPACE,
  defaultNS: NAMESPACE,
  nsSeparator: false,
  resources: {
    ...LANGUAGE_RESOURCES,
    [PSEUDO_LANGUAGE]: {
      // Only when it is spoken: every start would wait for thousands of texts.
      get [NAMESPACE]() {
        pseudoCatalogue ??= pseudoLocalizeTree(english)
        return pseudoCatalogue
      },
    },
  },
  returnEmptyString: false,
  interpolation: { escapeValue: false },
  initAsync: false,
})
i18n.init()

function createTranslate(language?: string): Translate {
  return (key, values = {}) => {
    const { lng = language, count, ...rest } = values
    return i18n.t(key, {
      ...(lng !== undefined && { lng: String(lng) }),
      ...(count !== undefined && { count: Number(count) }),
      // Values go in as they are, whatever they hold: no nested lookup, no option by accident.
      replace: count === undefined ? rest : { ...rest, count },
      nest: false,
    })
  }
}

export const t: Translate = createTranslate()
/** For the log, which is in English whatever the user reads. */
export const tEnglish: Translate = createTranslate(SOURCE_LANGUAGE)

const translators = new Map<string, Translate>()

/** One function a language, for callers that compare it to see whether texts changed. */
export function translateIn(language: string): Translate {
  const known = translators.get(language) ?? createTranslate(language)
  translators.set(language, known)
  return known
}
