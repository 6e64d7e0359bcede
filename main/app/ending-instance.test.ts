import { existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { waitForEndingInstance } from './ending-instance'

test.each([
  ['long ago', -3600],
  ['before the clock was set back', 3600],
])('a start waits for no quit announced %s, whoever has its number now', (_, offset) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ending-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const file = join(dataDir, 'quitting.pid')
  writeFileSync(file, String(process.ppid))
  const announcedAt = Date.now() / 1000 + offset
  utimesSync(file, announcedAt, announcedAt)
  const start = performance.now()
  waitForEndingInstance(dataDir)
  expect(performance.now() - start).toBeLessThan(1000)
  expect(existsSync(file)).toBe(false)
})
