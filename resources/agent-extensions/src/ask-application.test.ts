import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { askApplication } from './ask-application'

test.each([
  ['answered', { ok: true }],
  ['taken away', 'refused'],
])('a request that was %s is waited for no longer', async (_, outcome) => {
  const folder = mkdtempSync(join(tmpdir(), 'requests-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { signal } = new AbortController()
  const asked = askApplication(folder, { a: 1 }, { signal, longestWaitMs: 4000 })
  const [request = ''] = readdirSync(folder)
  if (typeof outcome === 'object') {
    writeFileSync(join(folder, request.replace('request', 'response')), JSON.stringify(outcome))
  }
  rmSync(join(folder, request))
  expect(await asked).toEqual(outcome)
  expect(readdirSync(folder)).toEqual([])
})
