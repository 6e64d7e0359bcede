import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { BUILTIN_THEMES } from '../../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import { bootPaints } from './boot-theme'
import { ownColorVars } from './own-colors'
import { getRegisteredThemes, resolveSystemThemeSlot, setUserThemes } from './registry'
import { uiFontStack } from './ui-font'

const [dark, light] = BUILTIN_THEMES

test('seven colours make a whole theme', () => {
  const { overrides, syntax, ...file } = dark.file
  const vars = resolveThemeVars(file)
  expect(Object.keys(vars)).toHaveLength(60)
  expect(vars['--color-app']).toBe('#0a0a0a')
  expect(vars['--color-card']).toBe(
    'color-mix(in oklab, var(--color-surface), var(--color-primary) 6%)',
  )
  expect(vars['--cm-keyword']).toBe('#c678dd')
  expect(resolveThemeVars({ ...file, overrides: { app: '#123456' } })['--color-app']).toBe(
    '#123456',
  )
})

test('the page starts in the colours of the two standard themes', () => {
  const [darkRules = '', lightRules = ''] = readFileSync(
    new URL('./defaults.css', import.meta.url),
    'utf8',
  ).split(':root.light')
  const declared = (rules: string) =>
    Object.fromEntries(
      [...rules.matchAll(/(--[\w-]+): (.*);/g)].map(([, name, value]) => [name, value]),
    )
  expect(declared(darkRules)).toEqual(resolveThemeVars(dark.file))
  expect(declared(lightRules)).toEqual(resolveThemeVars(light.file))
})

test('only the colours that a theme has of its own are shown as set', () => {
  for (const { file } of BUILTIN_THEMES) expect(ownColorVars(file)).toEqual({})
  const copy = {
    ...dark.file,
    seeds: { ...dark.file.seeds, error: '#800' },
    overrides: { ...dark.file.overrides, muted: '#555', inverse: '#ff0' },
    syntax: { comment: '#333' },
  }
  expect(ownColorVars(copy)).toEqual({
    '--text-error': 'var(--color-error)',
    '--text-muted': 'var(--color-muted)',
    '--text-inverse': 'var(--color-inverse)',
    '--own-comment': 'var(--cm-comment)',
  })
})

test('a system slot shows themes of its own kind only', () => {
  expect(resolveSystemThemeSlot('light', 'nord')).toBe('light')
  expect(resolveSystemThemeSlot('dark', 'nord')).toBe('nord')
  expect(resolveSystemThemeSlot('dark', 'gone')).toBe('dark')
})

test('user themes come and go, the built-in ones stay', () => {
  setUserThemes([{ id: 'mine', file: light.file }])
  expect(
    getRegisteredThemes()
      .map(({ id }) => id)
      .at(-1),
  ).toBe('mine')
  setUserThemes([])
  expect(getRegisteredThemes()).toHaveLength(7)
})

test('the next start is painted like the chosen theme, or like both system themes', () => {
  const gruvbox = { app: '#282828', text: '#EBDBB2', kind: 'dark' }
  const slots = { systemLightTheme: 'nord', systemDarkTheme: 'gruvbox' }
  expect(bootPaints({ theme: 'gruvbox', ...slots })).toEqual({ light: gruvbox, dark: gruvbox })
  expect(bootPaints({ theme: 'system', ...slots })).toEqual({
    light: { app: '#ffffff', text: '#171717', kind: 'light' },
    dark: gruvbox,
  })
})

test.each([
  ['My "Font"', `"My \\22 Font\\22 ", 'OpenMoji Color', system-ui, sans-serif`],
  ['  ', ''],
])('the font %j is asked for as %s', (family, stack) => {
  expect(uiFontStack(family)).toBe(stack)
})
