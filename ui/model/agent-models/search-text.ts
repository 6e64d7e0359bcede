import { foldText } from '../../../shared/text/fold-text'

/** As one reads it out: names written with different separators match each other. */
const normalizeModelSearchText = (text: string): string =>
  foldText(text)
    .replace(/[_\-./:]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

/** Every word of the query stands somewhere in the fields; punctuation counts as a blank. */
export function matchesTokens(query: string, fields: (string | null)[]): boolean {
  const tokens = normalizeModelSearchText(query).split(' ').filter(Boolean)
  const text = normalizeModelSearchText(fields.filter(Boolean).join(' '))
  return tokens.every((token) => text.includes(token))
}
