import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Sealer } from './credential-storage'
import { normalizeVerdaneApiKey, VerdaneKeyStore, verdaneKeyEnv } from './key-store'
import { getVerdaneSkillStatus, installVerdaneSkill, removeVerdaneSkill } from './skill'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'verdane-'))
})
afterEach(() => {
  vi.unstubAllGlobals()
  rmSync(home, { recursive: true })
})

const withoutKeyring: Sealer = {
  seal: async () => null,
  unseal: () => Promise.reject(new Error('no keyring')),
}
const withKeyring: Sealer = {
  seal: async (text) => Buffer.from(text).reverse(),
  unseal: async (sealed) => Buffer.from(sealed).reverse().toString(),
}

test.each([
  [' vk-1\r\n', 'vk-1'],
  ['a'.repeat(512), 'a'.repeat(512)],
  ['a'.repeat(513), null],
  ['two words', null],
  ['é', null],
  ['  ', null],
  [7, null],
])('takes %j as the key %j', (raw, key) => expect(normalizeVerdaneApiKey(raw)).toBe(key))

test('a key is kept for its owner alone, sealed where the system can', async () => {
  const path = join(home, 'data', 'key')
  const plain = new VerdaneKeyStore(() => path, withoutKeyring)
  expect(await plain.save('two words')).toBe(false)
  expect(await plain.save(' vk-1 ')).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe('vk-1\n')
  expect(statSync(path).mode & 0o777).toBe(0o600)

  const sealing = new VerdaneKeyStore(() => path, withKeyring)
  expect(await sealing.getSavedKey()).toBe('vk-1')
  await sealing.save('vk-2')
  expect(readFileSync(path, 'utf8')).not.toContain('vk-2')
  expect(await new VerdaneKeyStore(() => path, withKeyring).getSavedKey()).toBe('vk-2')
  expect(await new VerdaneKeyStore(() => path, withoutKeyring).getSavedKey()).toBeNull()
  const link = join(home, 'link')
  symlinkSync(path, link)
  await new VerdaneKeyStore(() => link, withKeyring).clear()
  expect(existsSync(path)).toBe(false)
})

test('an inherited key goes before the saved one, an empty one does not', () => {
  expect(verdaneKeyEnv('saved', { VERDANE_API_KEY: 'own' })).toEqual({})
  expect(verdaneKeyEnv('saved', { VERDANE_API_KEY: '' })).toEqual({ VERDANE_API_KEY: 'saved' })
  expect(verdaneKeyEnv(null, {})).toEqual({})
})

const SITE = 'dev/practice-site/files/skills.verdane.example'
const serve = (changed?: string) =>
  vi.stubGlobal('fetch', async (url: string) => {
    const { pathname } = new URL(url)
    const bytes = readFileSync(join(SITE, pathname))
    return new Response(changed && pathname.endsWith(changed) ? `${bytes}!` : bytes)
  })

test('the skill is updated whole, or the working copy stays as it was', async () => {
  serve()
  const installed = await installVerdaneSkill(home)
  expect(installed).toMatchObject({ state: 'installed', installedVersion: 'v0.5.7' })

  const { directory } = installed
  const marker = join(directory, '.vell-desktop-install.json')
  writeFileSync(marker, JSON.stringify({ installedBy: 'vell-desktop', version: 'v0.5.0' }))
  writeFileSync(join(directory, 'SKILL.md'), 'older')
  serve('LICENSE')
  const update = installVerdaneSkill(home)
  await expect(update).rejects.toThrow('LICENSE did not match its expected checksum')
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed')))
  await expect(installVerdaneSkill(home)).rejects.toThrow('Could not reach skills.verdane.example')
  expect(readFileSync(join(directory, 'SKILL.md'), 'utf8')).toBe('older')

  serve()
  const both = [1, 2].map(() => installVerdaneSkill(home))
  expect((await Promise.all(both)).map((status) => status.installedVersion)).toEqual([
    'v0.5.7',
    'v0.5.7',
  ])
  expect(readdirSync(join(home, '.agents'))).toEqual(['skills'])
  expect(await removeVerdaneSkill(home)).toMatchObject({ state: 'not-installed' })
})

test.each(['folder', 'link'])('a %s that somebody else put there is left alone', async (kind) => {
  const skills = join(home, '.agents/skills')
  const own = join(home, 'own')
  mkdirSync(skills, { recursive: true })
  mkdirSync(own)
  if (kind === 'link') {
    const marker = { installedBy: 'vell-desktop', version: 'v0.5.7' }
    writeFileSync(join(own, '.vell-desktop-install.json'), JSON.stringify(marker))
    symlinkSync(own, join(skills, 'verdane-ai'))
  } else mkdirSync(join(skills, 'verdane-ai'))
  expect(await getVerdaneSkillStatus(home)).toMatchObject({ state: 'installed-elsewhere' })
  await expect(removeVerdaneSkill(home)).rejects.toThrow('did not install')
  serve()
  const install = installVerdaneSkill(home)
  await expect(install).rejects.toThrow('did not install')
})
