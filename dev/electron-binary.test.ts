import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { proxyVariables, runInstaller } from './electron-binary'

const STALL_MS = 2000
const download = (ms: number) => `
  const file = require('node:path').join(require('node:os').tmpdir(), 'part.zip')
  const pieces = setInterval(() => require('node:fs').appendFileSync(file, 'piece'), 50)
  setTimeout(() => clearInterval(pieces), ${ms});`

test.concurrent.for([
  ['a slow download goes on', download(2 * STALL_MS), undefined, true],
  [
    'a stalled one is ended',
    `${download(300)} setInterval(() => {}, 1000)`,
    'the download stalled',
    true,
  ],
  [
    'a failure is told',
    `console.error(new TypeError('fetch failed').stack); process.exit(1)`,
    'fetch failed',
    false,
  ],
] as const)('%s', async ([, installer, failure, hasProgress], { onTestFinished }) => {
  const folder = mkdtempSync(join(tmpdir(), 'package-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'install.js'), installer)
  const progress: number[] = []
  expect(await runInstaller(folder, (bytes) => progress.push(bytes), STALL_MS)).toBe(failure)
  expect(progress.length > 0).toBe(hasProgress)
})

test("the installer is told of the user's proxy, or of npm's", () => {
  const told = { ELECTRON_GET_USE_PROXY: 'true', HTTPS_PROXY: 'http://own' }
  expect(proxyVariables({ https_proxy: 'http://own', npm_config_proxy: 'http://npm' })).toEqual(
    told,
  )
  expect(proxyVariables({ npm_config_https_proxy: 'http://own' })).toEqual(told)
  expect(proxyVariables({})).toEqual({})
})
