import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BUILTIN_THEMES } from '../../shared/themes/builtin-themes'
import { validateThemeFile } from './theme-file'
import { listUserThemes } from './user-themes'
import { toWindowBackgroundColor } from './window-background'

const OCEAN = {
  $schema: 'vell-theme/v1',
  name: 'Ocean',
  kind: 'dark',
  seeds: {
    app: '#012',
    surface: '#aabbccdd',
    text: 'rgb(300, 0, 0)',
    accent: 'rgba(1,2,3)',
    success: 'rgba( 1 , 2 , 3 , .5 )',
    warning: 'transparent',
    error: '#ABC',
  },
}

test('keeps a valid theme without the fields that it does not know', () => {
  const theme = { ...OCEAN, name: ' Ocean ', version: 2, overrides: {}, syntax: { tag: '#fff' } }
  expect(validateThemeFile(theme)).toEqual({ ...OCEAN, overrides: {}, syntax: { tag: '#fff' } })
  for (const { file } of BUILTIN_THEMES) expect(validateThemeFile(file)).toEqual(file)
})

const { error: _, ...sixSeeds } = OCEAN.seeds

test.each([
  [[], 'theme must be a JSON object'],
  [{ ...OCEAN, $schema: 'v2' }, 'unsupported $schema (expected vell-theme/v1)'],
  [{ ...OCEAN, name: `${'a'.repeat(64)} ` }, 'name must be a non-empty string of at most 64'],
  [{ ...OCEAN, kind: 'grey' }, 'kind must be "dark" or "light"'],
  [{ ...OCEAN, description: ' ' }, 'description must be a non-empty string of at most 280'],
  [{ ...OCEAN, seeds: null }, 'seeds must be an object'],
  [{ ...OCEAN, seeds: sixSeeds }, 'seeds is missing "error"'],
  [{ ...OCEAN, overrides: { constructor: '#fff' } }, 'overrides has unknown key "constructor"'],
  [{ ...OCEAN, syntax: { tag: 'RED' } }, 'syntax.tag is not a valid color'],
  [{ ...OCEAN, syntax: { tag: 'rgb(1, 2)' } }, 'syntax.tag is not a valid color'],
  [{ ...OCEAN, syntax: { tag: '#fff; x: url(//a)' } }, 'syntax.tag is not a valid color'],
])('refuses %j', (theme, message) => {
  expect(() => validateThemeFile(theme)).toThrow(message)
})

test('lists the readable themes of a folder and names the others', async () => {
  const root = await mkdtemp(join(tmpdir(), 'themes-'))
  onTestFinished(() => rm(root, { recursive: true }))
  const folder = join(root, 'themes')
  expect(await listUserThemes(folder)).toEqual({ themes: [], warnings: [] })
  expect(await readdir(root)).toEqual(['themes'])

  const files = {
    'ocean.json': OCEAN,
    'My Theme.json': OCEAN,
    'dark.json': OCEAN,
    'old.json': { ...OCEAN, $schema: 'v0' },
    'notes.txt': '',
  }
  for (const [name, data] of Object.entries(files)) {
    await writeFile(join(folder, name), JSON.stringify(data))
  }
  await writeFile(join(folder, 'broken.json'), '{')
  // As some editors begin every file.
  await writeFile(join(folder, 'marked.json'), `\uFEFF${JSON.stringify(OCEAN)}`)
  const { themes, warnings } = await listUserThemes(folder)
  expect(themes.map(({ id }) => id)).toEqual(['My Theme', 'marked', 'ocean'])
  expect(warnings).toEqual([
    expect.stringMatching(/^broken\.json: /),
    "dark.json: id 'dark' collides with a built-in theme and was ignored",
    'old.json: unsupported $schema (expected vell-theme/v1)',
  ])
})

test.each([
  ['rgb(10, 20, 30)', true],
  ['rgba(0, 0, 0, 0.5)', true],
  ['rgb(10,20,30)', false],
  ['rgb(256, 0, 0)', false],
  ['#102030', false],
  [null, false],
])('paints the window in %s: %s', (value, isTaken) => {
  expect(toWindowBackgroundColor(value)).toBe(isTaken ? value : null)
})
