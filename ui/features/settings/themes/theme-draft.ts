import { TOKEN_FOR_SEED, TOKEN_NAMES } from '../../../../shared/themes/tokens'
import type {
  SeedName,
  SyntaxKey,
  ThemeEntry,
  ThemeFile,
  TokenName,
} from '../../../../shared/types/themes'
import { t } from '../../../i18n'

export const MAX_NAME_LENGTH = 64
const FALLBACK_SWATCH_COLOR = '#000000'

/** Those that no seed gives a colour of its own. */
export const ADVANCED_TOKENS = TOKEN_NAMES.filter((token) => !(token in TOKEN_FOR_SEED))

/** "surface-hover" as "Surface Hover". */
export const tokenLabel = (name: string): string =>
  name.replaceAll('-', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())

/** One that no theme has: a theme saved under another's name takes that one's place. */
export function copyName(name: string, themes: readonly ThemeEntry[]): string {
  const taken = new Set(themes.map(({ file }) => file.name.trim()))
  const copy = t('themes.editor.copySuffix', { name })
  for (let count = 1; ; count++) {
    const number = count > 1 ? ` ${count}` : ''
    const proposed = copy.slice(0, MAX_NAME_LENGTH - number.length).trim() + number
    if (!taken.has(proposed)) return proposed
  }
}

/** What a colour picker can show of a colour. */
export function normalizeHexColor(value: string | undefined): string {
  const color = value?.trim() ?? ''
  if (/^#[\da-f]{6}$/i.test(color)) return color
  if (/^#[\da-f]{3}$/i.test(color)) return color.replace(/[\da-f]/gi, '$&$&')
  return FALLBACK_SWATCH_COLOR
}

export const withSeed = (theme: ThemeFile, seed: SeedName, value: string): ThemeFile => ({
  ...theme,
  seeds: { ...theme.seeds, [seed]: value },
})

/** Null gives the value back to what it derives from. */
function withPin<Part extends 'overrides' | 'syntax'>(
  theme: ThemeFile,
  part: Part,
  key: string,
  value: string | null,
): ThemeFile {
  const { [part]: pins = {}, ...rest } = theme
  const { [key]: _, ...others }: Record<string, string | undefined> = pins
  const next = value === null ? others : { ...others, [key]: value }
  return (Object.keys(next).length > 0 ? { ...rest, [part]: next } : rest) as ThemeFile
}

export const withOverride = (theme: ThemeFile, token: TokenName, value: string | null): ThemeFile =>
  withPin(theme, 'overrides', token, value)

export const withSyntax = (theme: ThemeFile, key: SyntaxKey, value: string | null): ThemeFile =>
  withPin(theme, 'syntax', key, value)

/** As it is saved: blank texts are none. */
export function toSaved({ author, description, ...theme }: ThemeFile): ThemeFile {
  return {
    ...theme,
    ...(author?.trim() && { author: author.trim() }),
    ...(description?.trim() && { description: description.trim() }),
  }
}
