/*
 * Pins down the pure helpers behind the theme editor: colours for the picker, pins that come and
 * go, token labels and names for copies.
 */
import { expect, test } from 'vitest'
import { BUILTIN_THEMES } from '../../../../shared/themes/builtin-themes'
import {
  ADVANCED_TOKENS,
  copyName,
  normalizeHexColor,
  tokenLabel,
  withOverride,
  withSyntax,
} from './theme-draft'

// Three digits are doubled one by one, so 1, a, 3 becomes 11, aa, 33. Eight digits are a form the
// picker can't show, hence black.
test.each([
  ['#1a3', '#11aa33'],
  [' #AbCdEf ', '#AbCdEf'],
  ['#11223344', '#000000'],
  ['rgb(1, 2, 3)', '#000000'],
  [undefined, '#000000'],
])('a picker shows %s as %s', (value, shown) => expect(normalizeHexColor(value)).toBe(shown))

test('the last pin that goes takes its list along', () => {
  // The pin lists are taken off first, so that the final comparison fails if an emptied list stays
  // behind as {}.
  const { overrides: _, syntax: __, ...plain } = BUILTIN_THEMES[0]!.file
  const pinned = withSyntax(withOverride(plain, 'card', '#111111'), 'tag', '#222222')
  expect(pinned).toMatchObject({ overrides: { card: '#111111' }, syntax: { tag: '#222222' } })
  expect(withSyntax(withOverride(pinned, 'card', null), 'tag', null)).toEqual(plain)
})

test('the advanced colours are those without a seed', () => {
  expect(ADVANCED_TOKENS).toHaveLength(32)
  expect(tokenLabel('md-pre-bg')).toBe('Md Pre Bg')
})

test('a copy gets a name that is free, and not too long', () => {
  // Exactly the greatest length: cut to 64, the first proposal is the long name itself, which is
  // taken. The second keeps 62 letters and adds " 2", 64 again.
  const long = 'x'.repeat(64)
  const themes = ['Dark Copy', 'Dark Copy 2', long].map((name) => ({
    id: name,
    file: { ...BUILTIN_THEMES[0].file, name },
  }))
  expect(copyName('Nord', themes)).toBe('Nord Copy')
  expect(copyName('Dark', themes)).toBe('Dark Copy 3')
  expect(copyName(long, themes)).toBe(`${long.slice(2)} 2`)
})
