import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { BUILTIN_THEMES } from '../../shared/themes/builtin-themes'
import { deleteUserTheme, saveUserTheme } from './saved-themes'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'themes-'))
  onTestFinished(() => rm(folder, { recursive: true }))
})

const theme = (name: string, kind: 'dark' | 'light' = 'dark') => ({
  ...BUILTIN_THEMES[0]!.file,
  name,
  kind,
})
const idOf = async (name: string, kind?: 'dark' | 'light', existingId?: string) =>
  (await saveUserTheme(folder, theme(name, kind), existingId)).id

test('a theme replaces only itself', async () => {
  expect(await idOf('Ocean')).toBe('ocean')
  expect(await idOf('Ocean')).toBe('ocean')
  expect(await idOf('Ocean', 'light')).toBe('ocean-2')
  expect(await idOf('Dark')).toBe('dark-2')
  expect(await idOf('System')).toBe('system-2')
  expect(await idOf('CON')).toBe('con-2')
  expect(await idOf('!!!')).toBe('theme')
  expect(await idOf('Ocean', 'dark', 'ocean')).toBe('ocean')
  expect(await idOf('Sea')).toBe('sea')
  expect(await idOf('Sea', 'dark', 'ocean')).toBe('sea-2')
  await expect(idOf('Ocean', 'dark', 'dark')).rejects.toThrow('cannot overwrite built-in')
  await expect(deleteUserTheme(folder, '../notes')).rejects.toThrow('invalid theme id')
})

test('a file that can’t be read, or is written in other letters, keeps its place', async () => {
  await writeFile(join(folder, 'ocean.json'), '{ "name": "Ocean", ')
  await writeFile(join(folder, 'Reef.json'), JSON.stringify(theme('My reef')))
  expect(await idOf('Ocean')).toBe('ocean-2')
  expect(await idOf('Reef')).toBe('reef-2')
  expect(await readFile(join(folder, 'ocean.json'), 'utf8')).toBe('{ "name": "Ocean", ')
})

test('saves at the same moment take different files', async () => {
  await Promise.all([idOf('Ocean'), idOf('Ocean', 'light'), idOf('Ocean?'), idOf('Ocean', 'light')])
  expect((await readdir(folder)).sort()).toEqual(['ocean-2.json', 'ocean-3.json', 'ocean.json'])
})
