import { mkdir, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { migrateLegacyGuiData } from './legacy-data'

test('older files are taken over from the first place that has them', async () => {
  const root = await mkdtemp(join(tmpdir(), 'migrate-'))
  const homeDir = join(root, 'home')
  const appDataDir = join(root, 'config')
  const userDataDir = join(appDataDir, 'vell-desktop')
  const put = async (folder: string, name: string, text: string) => {
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, name), text)
  }
  await put(join(homeDir, '.vell-desktop-gui'), 'notes.json', 'home')
  await put(join(appDataDir, 'VELL Desktop'), 'notes.json', 'later')
  await put(join(appDataDir, 'VELL Desktop'), 'workspaces.json', 'storage')
  await put(join(appDataDir, 'vell-desktop-gui'), 'settings.json', 'old')
  await put(userDataDir, 'settings.json', 'own')

  await migrateLegacyGuiData({ homeDir, appDataDir, userDataDir })
  const names = await readdir(userDataDir)
  const texts = await Promise.all(names.map((name) => readFile(join(userDataDir, name), 'utf8')))
  expect(Object.fromEntries(names.map((name, i) => [name, texts[i]]))).toEqual({
    'notes.json': 'home',
    'settings.json': 'own',
    'workspaces.json': 'storage',
  })
  expect(await readdir(join(appDataDir, 'VELL Desktop'))).toHaveLength(2)
})
