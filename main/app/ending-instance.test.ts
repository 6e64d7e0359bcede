import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { waitForEndingInstance } from './ending-instance'

function announcedBy(pid: number): { dataDir: string; file: string } {
  const dataDir = mkdtempSync(join(tmpdir(), 'ending-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const file = join(dataDir, 'quitting.pid')
  writeFileSync(file, String(pid))
  return { dataDir, file }
}

function measureWait(dataDir: string): number {
  const start = performance.now()
  waitForEndingInstance(dataDir)
  return performance.now() - start
}

test.each([
  ['long ago', -3600],
  ['before the clock was set back', 3600],
])('a start waits for no quit announced %s, whoever has its number now', (_, offset) => {
  const { dataDir, file } = announcedBy(process.ppid)
  const announcedAt = Date.now() / 1000 + offset
  utimesSync(file, announcedAt, announcedAt)
  expect(measureWait(dataDir)).toBeLessThan(1000)
  expect(existsSync(file)).toBe(false)
})

test('a start waits for a quit until that has taken back its word, not until the process is gone', () => {
  const { dataDir, file } = announcedBy(process.ppid)
  spawn('sh', ['-c', 'sleep 0.3; rm "$0"', file])
  const waited = measureWait(dataDir)
  expect(waited).toBeGreaterThan(200)
  expect(waited).toBeLessThan(10_000)
})
