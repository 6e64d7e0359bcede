import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { languageHint } from './language-hint'

const HINT =
  'It starts in Chinese. For English: 设置 (the gear) > 语言（Language） > English > 保存设置 (Save).'
const saved = (language: string) => JSON.stringify({ language })

test.each([
  ['no settings', {}, 'en_US', HINT],
  ['English', { 'settings.json': saved('en') }, 'zh_CN', null],
  ['an unknown language', { 'settings.json': saved('fr') }, 'en_US', HINT],
  ["a Chinese system's language", { 'settings.json': saved('system') }, 'zh_CN', HINT],
  ["another system's language", { 'settings.json': saved('system') }, 'de_DE', null],
  ['a backup', { 'settings.json': '{"half', 'settings.json.bak': saved('tr') }, 'en_US', null],
])('the way out of Chinese with %s', async (_, files, system, hint) => {
  const folder = mkdtempSync(join(tmpdir(), 'language-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  for (const [name, text] of Object.entries<string>(files)) writeFileSync(join(folder, name), text)
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', folder)
  vi.stubEnv('LANGUAGE', system)
  vi.stubEnv('LC_ALL', 'C')
  expect(await languageHint()).toBe(hint)
})
