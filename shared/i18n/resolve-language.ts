import { SOURCE_LANGUAGE } from './languages'

export const SYSTEM_LANGUAGE = 'system'

function languageAndScript(tag: string): string | undefined {
  try {
    const { language, script = '' } = new Intl.Locale(tag).maximize()
    return `${language}-${script}`
  } catch {
    return undefined
  }
}

/** Both processes ask with the same setting and system languages, and so agree. */
export function resolveLanguage(
  setting: string,
  systemLanguages: string[],
  available: string[],
): string {
  if (setting !== SYSTEM_LANGUAGE && available.includes(setting)) return setting
  for (const tag of systemLanguages) {
    const exact = available.find((code) => code.toLowerCase() === tag.toLowerCase())
    if (exact) return exact
    const wanted = languageAndScript(tag)
    const sameScript = wanted && available.find((code) => languageAndScript(code) === wanted)
    if (sameScript) return sameScript
  }
  return SOURCE_LANGUAGE
}
