import english from '../../locales/en/dialogs.json'
import russian from '../../locales/ru/dialogs.json'
import turkish from '../../locales/tr/dialogs.json'
import ukrainian from '../../locales/uk/dialogs.json'
import chinese from '../../locales/zh-Hans/dialogs.json'

type Texts = typeof english.builtIn

const TRANSLATIONS: Record<string, { builtIn?: Partial<Texts>; [group: string]: unknown }> = {
  ru: russian,
  tr: turkish,
  uk: ukrainian,
  'zh-Hans': chinese,
}

/** What a native dialog would bring along by itself, in the language of the page below. */
export const dialogText = (name: keyof Texts): string =>
  TRANSLATIONS[document.documentElement.lang]?.builtIn?.[name] || english.builtIn[name]
