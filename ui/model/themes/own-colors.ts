import { BUILTIN_THEMES } from '../../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import { cssVarForSyntax, cssVarForToken, SYNTAX_KEYS } from '../../../shared/themes/tokens'
import type { ThemeFile, TokenName } from '../../../shared/types/themes'

/** The text colours that `base.css` lightens or darkens, by the token that each comes from. */
const TEXT_VARS: [TokenName, string][] = [
  ['muted', '--text-muted'],
  ['md-code', '--text-code'],
  ['accent-fg', '--text-accent'],
  ['success', '--text-success'],
  ['warning', '--text-warning'],
  ['error', '--text-error'],
  ['info', '--text-info'],
  ['special', '--text-special'],
]

const builtinVars = BUILTIN_THEMES.map(({ file }) => resolveThemeVars(file))

/**
 * Lifts the floor of readability from the colours that are a theme's own, so that they show as set.
 * Those that it has kept from a built-in theme stay as readable as they are there.
 */
export function ownColorVars(file: ThemeFile): Record<string, string> {
  const vars = resolveThemeVars(file)
  const isOwn = (name: string) =>
    !builtinVars.some((builtin) => builtin[name]?.toLowerCase() === vars[name]?.toLowerCase())
  const pairs: [from: string, to: string][] = [
    ...TEXT_VARS.map(([token, text]): [string, string] => [cssVarForToken(token), text]),
    ...SYNTAX_KEYS.map((key): [string, string] => [cssVarForSyntax(key), `--own-${key}`]),
  ]
  // Left open, it is the window's background, which was never chosen to be read on a button.
  if (file.overrides?.inverse) pairs.push([cssVarForToken('inverse'), '--text-inverse'])
  return Object.fromEntries(
    pairs.filter(([from]) => isOwn(from)).map(([from, to]) => [to, `var(${from})`]),
  )
}
