import { availableLanguages, i18n, type TextKey } from '../shared/i18n'
import permissions from './en/permissions.json'

const GROUP = 'permissions'

function keysIn(tree: object, path: string): string[] {
  return Object.entries(tree).flatMap(([name, value]) =>
    typeof value === 'string' ? `${path}.${name}` : keysIn(value, `${path}.${name}`),
  )
}

/**
 * The texts that the extensions show from inside the agent: one JSON file a language, named by its
 * code, from the whole key to the text, with the placeholders left for the extension to fill.
 */
export function agentLocales(): { name: string; content: string }[] {
  const keys = keysIn(permissions, GROUP) as TextKey[]
  return availableLanguages(true).map((lng) => {
    const texts = keys.map((key) => [key, i18n.t(key, { lng, skipInterpolation: true })])
    return {
      name: `${lng}.json`,
      content: `${JSON.stringify(Object.fromEntries(texts), null, 2)}\n`,
    }
  })
}
