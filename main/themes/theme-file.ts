import { type Translate, t } from '../../shared/i18n'
import { SEED_NAMES, SYNTAX_KEYS, TOKEN_NAMES } from '../../shared/themes/tokens'
import type { ThemeFile } from '../../shared/types/themes'
import { isRecord } from '../../shared/values'
import { isString } from '../base/arguments'

const THEME_SCHEMA_V1 = 'vell-theme/v1'
export const MAX_THEME_FILE_BYTES = 256 * 1024
export const MAX_THEME_NAME_LENGTH = 64
export const MAX_THEME_AUTHOR_LENGTH = 64
export const MAX_THEME_DESCRIPTION_LENGTH = 280

const HEX_COLOR = /^#(?:[\da-f]{3}|[\da-f]{4}|[\da-f]{6}|[\da-f]{8})$/i
const RGB_COLOR = /^rgba?\( *\d{1,3} *, *\d{1,3} *, *\d{1,3} *(?:, *(?:0?\.\d+|0|1(?:\.0+)?) *)?\)$/

class ThemeValidationError extends Error {
  override name = 'ThemeValidationError'
}

const isColorValue = (value: unknown): value is string =>
  isString(value) && (value === 'transparent' || HEX_COLOR.test(value) || RGB_COLOR.test(value))

function requireText(
  value: unknown,
  label: string,
  maxLength: number,
  translate: Translate,
): string {
  if (!isString(value) || value.trim() === '' || value.length > maxLength) {
    throw new ThemeValidationError(
      translate('errors.theme.textFieldInvalid', { label, max: maxLength }),
    )
  }
  return value.trim()
}

function requireColorMap<Key extends string>(
  data: unknown,
  allowedKeys: readonly Key[],
  label: string,
  translate: Translate,
): Partial<Record<Key, string>> {
  if (!isRecord(data)) {
    throw new ThemeValidationError(translate('errors.theme.mustBeObject', { label }))
  }
  const colors: Partial<Record<Key, string>> = {}
  for (const [name, value] of Object.entries(data)) {
    const key = allowedKeys.find((allowed) => allowed === name)
    if (!key) {
      throw new ThemeValidationError(translate('errors.theme.unknownKey', { label, key: name }))
    }
    if (!isColorValue(value)) {
      throw new ThemeValidationError(translate('errors.theme.notValidColor', { label, key }))
    }
    colors[key] = value
  }
  return colors
}

function requireSeeds(data: unknown, translate: Translate): ThemeFile['seeds'] {
  const seeds = requireColorMap(data, SEED_NAMES, 'seeds', translate)
  const missing = SEED_NAMES.find((name) => !(name in seeds))
  if (missing) {
    throw new ThemeValidationError(
      translate('errors.theme.missingKey', { label: 'seeds', key: missing }),
    )
  }
  return seeds as ThemeFile['seeds']
}

/** The theme with the known fields alone; the first fault ends it with a text for the user. */
export function validateThemeFile(data: unknown, translate: Translate = t): ThemeFile {
  if (!isRecord(data)) throw new ThemeValidationError(translate('errors.theme.mustBeJsonObject'))
  if (data.$schema !== THEME_SCHEMA_V1) {
    throw new ThemeValidationError(
      translate('errors.theme.unsupportedSchema', { expected: THEME_SCHEMA_V1 }),
    )
  }
  const name = requireText(data.name, 'name', MAX_THEME_NAME_LENGTH, translate)
  const { kind, author, description, overrides, syntax } = data
  if (kind !== 'dark' && kind !== 'light') {
    throw new ThemeValidationError(translate('errors.theme.kindInvalid'))
  }
  return {
    $schema: THEME_SCHEMA_V1,
    name,
    kind,
    ...(author !== undefined && {
      author: requireText(author, 'author', MAX_THEME_AUTHOR_LENGTH, translate),
    }),
    ...(description !== undefined && {
      description: requireText(description, 'description', MAX_THEME_DESCRIPTION_LENGTH, translate),
    }),
    seeds: requireSeeds(data.seeds, translate),
    ...(overrides !== undefined && {
      overrides: requireColorMap(overrides, TOKEN_NAMES, 'overrides', translate),
    }),
    ...(syntax !== undefined && {
      syntax: requireColorMap(syntax, SYNTAX_KEYS, 'syntax', translate),
    }),
  }
}

export const formatTheme = (file: ThemeFile): string => JSON.stringify(file, null, 2)
