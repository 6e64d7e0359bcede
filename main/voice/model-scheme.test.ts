import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { handleVoiceProtocolRequest } from './model-scheme'

const dataDir = mkdtempSync(join(tmpdir(), 'voice-'))
const models = join(dataDir, 'models')
mkdirSync(join(models, 'tiny'), { recursive: true })
writeFileSync(join(dataDir, 'secret.json'), '{}')
writeFileSync(join(models, 'tiny', 'a b.JSON'), '[1]')
afterAll(() => rmSync(dataDir, { recursive: true }))

const get = (url: string) => handleVoiceProtocolRequest(url, models)

test('a stored file comes with its type and length, for any origin', async () => {
  const response = await get('vell-voice://model/tiny/a%20b.JSON')
  expect(Object.fromEntries(response.headers)).toEqual({
    'content-type': 'application/json',
    'content-length': '3',
    'access-control-allow-origin': '*',
  })
  expect(await response.text()).toBe('[1]')
})

test.each([
  'vell-voice://other/tiny/a%20b.JSON',
  'https://model/tiny/a%20b.JSON',
  'vell-voice://model/',
  'vell-voice://model/tiny',
  'vell-voice://model/tiny/missing.json',
  'vell-voice://model/tiny/%',
  'vell-voice://model/tiny/%00',
  'vell-voice://model/tiny/../tiny/a%20b.JSON',
  'vell-voice://model/%2e%2e%2fsecret.json',
  'vell-voice://model/tiny%5C..%5C..%5Csecret.json',
])('%s is not found', async (url) => {
  const response = await get(url)
  expect([response.status, await response.text()]).toEqual([404, 'Not found'])
})

test('a large file is read only as fast as the page takes it, and never mixed with its successor', async () => {
  const path = join(models, 'tiny', 'large.onnx')
  writeFileSync(path, '')
  truncateSync(path, 64 * 2 ** 20)
  const reader = (await get('vell-voice://model/tiny/large.onnx')).body!.getReader()
  let received = (await reader.read()).value!.length
  // Time for a stream that reads ahead to do so.
  await sleep(200)
  writeFileSync(path, 'another model')
  const readOn = async () => {
    for (;;) received += (await reader.read()).value!.length
  }
  await expect(readOn()).rejects.toThrow('changed while it was read')
  expect(received).toBeLessThanOrEqual(2 * 2 ** 20)
})
