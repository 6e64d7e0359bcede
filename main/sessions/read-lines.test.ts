import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readLines } from './read-lines'

test('zeros that a lost disk cache left are not gathered into a line', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lines-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'session.jsonl')
  writeFileSync(path, `{"a":1}\n${'\0'.repeat(2_000_000)}\n{"b":2}\n`)

  const lines = []
  for await (const line of readLines(path)) lines.push(line)
  expect([lines[0], lines[2]]).toEqual(['{"a":1}', '{"b":2}'])
  expect(lines[1]!.length).toBeLessThan(100_000)
})
