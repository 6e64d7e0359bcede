import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../test/eventually'
import { shell } from './desktop'

test.runIf(process.platform === 'linux')(
  'the program that opens a link gets no hold of an open terminal',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'desktop-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const opener = join(folder, 'xdg-open')
    writeFileSync(opener, `#!/bin/sh\n(ls -l /proc/$$/fd; echo "$1") > '${folder}/seen'\n`)
    chmodSync(opener, 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    onTestFinished(() => void vi.unstubAllEnvs())
    const terminal = spawn('/bin/sh', [], {})
    onTestFinished(() => terminal.kill())

    await shell.openExternal('https://example.com/')
    const seen = await eventually(() => {
      const text = readFileSync(join(folder, 'seen'), 'utf8')
      expect(text).toContain('https://example.com/')
      return text
    })
    expect(seen).toContain(' 2 -> ')
    expect(seen).not.toContain('ptmx')
  },
)
