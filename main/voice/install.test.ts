import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { joinPracticeInternet } from '../../dev/practice-site/internet.js'
import { getVoiceModel } from '../../shared/settings/voice-models'
import type { VoiceInstallProgress } from '../../shared/types/voice'
import { eventually } from '../../test/eventually'
import { request } from '../../test/requests'
import { breakOff, sendHalf, speechFile, startPracticeHub } from '../../test/speech/hub'
import { configureGuiDataDir } from '../base/data-dir'
import { downloadVoiceModel } from './download'
import { getIncomingDir, getVoiceModelDir, getVoiceModelsDir } from './model-store'
import { registerVoiceHandlers } from './voice-handlers'

const WHISPER = { modelId: 'whisper-base', precision: 'int8' } as const
const PARAKEET = { modelId: 'parakeet-v2', precision: 'int8' } as const
const ENCODER = 'onnx/encoder_model_quantized.onnx'

const dataDir = mkdtempSync(join(tmpdir(), 'voice-'))
configureGuiDataDir(dataDir)
afterAll(() => rmSync(dataDir, { recursive: true }))

const events: VoiceInstallProgress[] = []
registerVoiceHandlers({ broadcast: (_, event) => void events.push(event as VoiceInstallProgress) })

type Hub = Awaited<ReturnType<typeof startPracticeHub>>
let hub: Hub
beforeEach(async () => {
  events.length = 0
  rmSync(getVoiceModelsDir(), { recursive: true, force: true })
  hub = await startPracticeHub()
  onTestFinished(joinPracticeInternet(hub.site))
})

const installed = async () => (await request('voice:status')).installed
const storedEncoder = () => readFileSync(join(getVoiceModelDir('whisper-base'), ENCODER))
const wholeEncoder = readFileSync(speechFile('whisper-base', ENCODER))

/** Starts an install whose encoder never gets beyond its half, and waits until that is on disk. */
async function installHalf() {
  let isConnected = true
  hub.send('whisper-base', ENCODER, (response, content) => {
    response.on('close', () => (isConnected = false))
    sendHalf(response, content)
  })
  const outcome = request('voice:install', WHISPER).catch((error: Error) => error.message)
  const growing = join(getIncomingDir(), 'whisper-base', 'new', ENCODER)
  await eventually(() => expect(statSync(growing).size).toBe(wholeEncoder.length / 2))
  hub.send('whisper-base', ENCODER)
  return async () => {
    expect(await outcome).toMatch(/aborted/)
    await eventually(() => expect(isConnected).toBe(false))
  }
}

test('an install takes the files of its precision alone, and tells of each twice', async () => {
  const others = [
    'onnx/encoder_model_fp16.onnx',
    'onnx/notes.json',
    'README.md',
    '../up.json',
    '..\\up.txt',
  ]
  hub.list('whisper-base', (entries) => [
    ...entries,
    ...others.map((path) => ({ type: 'file', path })),
    { type: 'directory', path: 'folder.json' },
  ])
  const [manifest] = (await request('voice:install', WHISPER)).installed
  expect(manifest).toMatchObject({ id: 'whisper-base', precision: 'int8' })
  expect(manifest!.files).toHaveLength(7)
  expect(storedEncoder().equals(wholeEncoder)).toBe(true)
  expect(events.map(({ phase }) => phase)).toEqual([...Array(14).fill('downloading'), 'done'])
  const sizes = manifest!.files.map((file) => statSync(speechFile('whisper-base', file)).size)
  expect(events.at(-2)!.progress).toMatchObject({
    completedFiles: 7,
    totalFiles: 7,
    receivedBytes: sizes.reduce((sum, size) => sum + size),
  })
})

test.each<[string, (hub: Hub) => void]>([
  ['the answer is no list', ({ list }) => list('whisper-base', () => ({}))],
  ['No files matched whisper-base at precision int8', ({ list }) => list('whisper-base', () => [])],
  [
    `has no ${ENCODER}`,
    ({ list }) => list('whisper-base', (entries) => entries.filter(({ path }) => path !== ENCODER)),
  ],
  [
    `Failed to download ${ENCODER}: HTTP 503`,
    ({ send }) => send('whisper-base', ENCODER, (response) => response.writeHead(503).end()),
  ],
  [`Failed to download ${ENCODER}`, ({ send }) => send('whisper-base', ENCODER, breakOff)],
  ['only 4 of', ({ send }) => send('whisper-base', ENCODER, (response) => response.end('half'))],
])('"%s" leaves the installed model as it is', async (message, spoil) => {
  const before = (await request('voice:install', WHISPER)).installed
  spoil(hub)
  await expect(request('voice:install', WHISPER)).rejects.toThrow(message)
  expect(events.at(-1)).toMatchObject({ phase: 'error', error: expect.stringContaining(message) })
  expect(await installed()).toEqual(before)
  expect(storedEncoder().equals(wholeEncoder)).toBe(true)
  expect(readdirSync(getIncomingDir())).toEqual([])
})

test('a download that stalls ends with an error', async () => {
  hub.send('whisper-base', ENCODER, sendHalf)
  const options = { signal: new AbortController().signal, onProgress() {}, stallMs: 1000 }
  await expect(downloadVoiceModel(getVoiceModel('whisper-base')!, 'int8', options)).rejects.toThrow(
    'the server stopped sending',
  )
})

test.each<[string, () => Promise<unknown>, string[]]>([
  ['cancelling', () => request('voice:cancel'), []],
  ['removing the model', () => request('voice:remove', 'whisper-base'), []],
  ['installing it again', () => request('voice:install', WHISPER), ['whisper-base']],
  ['installing another', () => request('voice:install', PARAKEET), ['parakeet-v2']],
])('%s ends a download at once', async (_, interrupt, ids) => {
  const hasEnded = await installHalf()
  await interrupt()
  await hasEnded()
  expect((await installed()).map(({ id }) => id)).toEqual(ids)
  if (ids.includes('whisper-base')) expect(storedEncoder().equals(wholeEncoder)).toBe(true)
  expect(readdirSync(getIncomingDir())).toEqual([])
})

test('only the removal of the selected model clears the selection', async () => {
  await request('voice:install', WHISPER)
  await request('voice:select', WHISPER)
  mkdirSync(getVoiceModelDir('stray'))
  writeFileSync(join(getVoiceModelDir('stray'), 'manifest.json'), '{"id":"stray"}')
  await expect(request('voice:remove', '..')).rejects.toThrow('Unknown voice model: ..')
  expect(await request('voice:remove', 'parakeet-v2')).toMatchObject({
    selectedModel: 'whisper-base',
    installed: [{ id: 'whisper-base' }],
  })
  expect(await request('voice:remove', 'whisper-base')).toMatchObject({
    selectedModel: null,
    installed: [],
  })
  expect(existsSync(getVoiceModelDir('whisper-base'))).toBe(false)
})
