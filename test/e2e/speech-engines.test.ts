import { cpSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import { getVoiceModel } from '../../shared/settings/voice-models'
import { speechFile } from '../speech/hub'
import { noise, samplesOf } from '../speech/sound'
import { openApp } from './app'

const SENTENCE = 'please repair login settings before sunday'
const VOICE = samplesOf('say.wav').slice(16_000, 72_000)
const ROOM = 0.002
const CLICK = noise(0.01, 0.5)
const BREATH = [...noise(0.3, 0.01), ...noise(0.7, ROOM)]

const base64Of = (samples: number[]) =>
  Buffer.from(Float32Array.from(samples).buffer).toString('base64')

/** How the models' own quirks are dealt with, each by the words that a worker answers. */
test('the engines write what was said, whatever sounds around it', async () => {
  const { page, dataDir } = await openApp()
  const models = join(dataDir, 'speech-models')
  for (const [id, from] of Object.entries({
    'whisper-base': 'whisper-base',
    'moonshine-tiny': 'moonshine-tiny',
    'parakeet-v3': 'parakeet-v2',
  })) {
    cpSync(speechFile(from), join(models, id), { recursive: true })
  }
  // In the order of the sentence.
  const tokens = ['<blk>', '▁Bitte', ',', '▁ändere', '▁пожалуйста', '▁$', '5', '▁', '▁', '▁', '▁']
  const vocabulary = tokens.map((token, id) => `${token} ${id}\n`).join('')
  writeFileSync(join(models, 'parakeet-v3', 'vocab.txt'), vocabulary)

  const scripts = readdirSync(join(inject('appDir'), 'dist/ui/assets'))
  const script = `assets/${scripts.find((name) => name.startsWith('speech-worker'))}`
  const hear = (id: string, ...sounds: number[][]) =>
    page.evaluate(
      ({ script, samples, model }) => {
        const workers = window as unknown as Record<string, Worker>
        workers[model.id] ??= new Worker(new URL(script, document.baseURI), { type: 'module' })
        const worker = workers[model.id]!
        const wasmBaseUrl = new URL('voice-wasm/', document.baseURI).href
        const bytes = Uint8Array.from(atob(samples), (char) => char.charCodeAt(0))
        const audio = new Float32Array(bytes.buffer)
        worker.postMessage({ id: 0, audio, model, precision: 'int8', wasmBaseUrl })
        return new Promise((resolve) => {
          worker.onmessage = ({ data }) => resolve(data.text ?? data.error)
        })
      },
      { script, samples: base64Of(sounds.flat()), model: getVoiceModel(id)! },
    )

  const moonshine = (...sounds: number[][]) => hear('moonshine-tiny', ...sounds)
  const words = 'open yellow windows'
  expect.soft(await moonshine(VOICE.slice(0, 8000))).toBe(words)
  expect.soft(await moonshine(noise(3, ROOM), VOICE)).toBe(words)
  expect.soft(await moonshine(noise(1, ROOM), CLICK, noise(1, ROOM), BREATH, VOICE)).toBe(words)
  expect.soft(await moonshine(noise(3, ROOM))).toBe('')
  expect.soft(await moonshine(...Array(14).fill(VOICE))).toBe(`${words} ${words}`)

  const whisper = (...sounds: number[][]) => hear('whisper-base', ...sounds)
  expect.soft(await whisper(noise(3, ROOM))).toBe('')
  expect.soft(await whisper(noise(1, ROOM), CLICK, noise(0.2, ROOM))).toBe('')
  // The second sentence spans the 30 seconds that Whisper hears at once.
  const threeTimes = [VOICE, noise(24.5, ROOM), VOICE, noise(6.5, ROOM), VOICE]
  expect.soft(await whisper(...threeTimes)).toBe([SENTENCE, SENTENCE, SENTENCE].join(' '))

  expect.soft(await hear('parakeet-v3', VOICE)).toBe('Bitte, ändere пожалуйста $5')
}, 240_000)
