import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ROOT } from './root'

/** Without a network it leaves the folders of the packages, and says nothing of a failure. */
const NPM = `#!/bin/sh
PATH=/usr/bin:/bin
mkdir -p node_modules/yaml
[ -e online ] && cp package-lock.json node_modules/.package-lock.json
exit 0
`

test('what npm could not install is installed at the next start', () => {
  const folder = mkdtempSync(join(tmpdir(), 'setup-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const put = (name: string, text: string) =>
    writeFileSync(join(folder, name), text, { mode: 0o755 })
  for (const name of ['dev/setup.mjs', 'shell/find-chromium.js']) {
    cpSync(join(ROOT, name), join(folder, name))
  }
  put('package.json', '{"type":"module"}')
  put('package-lock.json', '{"packages":{"node_modules/yaml":{"version":"2.9.1","optional":true}}}')
  mkdirSync(join(folder, 'bin'))
  put('bin/npm', NPM)
  const start = () => {
    const env = { PATH: join(folder, 'bin'), npm_lifecycle_event: 'prestart' }
    return spawnSync(process.execPath, [join(folder, 'dev/setup.mjs')], { env }).status
  }
  expect(start()).toBe(1)
  put('online', '')
  expect(start()).toBe(0)
})
