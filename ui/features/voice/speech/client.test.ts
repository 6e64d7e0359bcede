/*
 * Tests the queue behind `transcribeAudio` with fake workers that note their requests and reply or
 * crash when told. The client keeps its queue and its worker in module variables, so what one test
 * leaves there would reach the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getVoiceModel } from '../../../../shared/settings/voice-models'
import { transcribeAudio } from './client'
import { type SpeechWorkerRequest, VOICE_NEEDS_GPU_ERROR } from './protocol'

let workers: FakeWorker[] = []

class FakeWorker {
  onmessage = (_: object) => {}
  onerror = (_: object) => {}
  isEnded = false
  readonly requests: SpeechWorkerRequest[] = []

  constructor() {
    workers.push(this)
  }
  postMessage(request: SpeechWorkerRequest, transfer: Transferable[]) {
    // Empties the sender's buffer as a real transfer does, so a waiting request that was sent too
    // early would lose its sound.
    this.requests.push(structuredClone(request, { transfer }))
  }
  terminate() {
    this.isEnded = true
  }
  reply(reply: object) {
    this.onmessage({ data: { id: this.requests.at(-1)!.id, ...reply } })
  }
  /**
   * The empty message makes the client fall back to its own translated text.
   */
  crash() {
    this.onerror({ message: '', preventDefault() {} })
  }
}

vi.stubGlobal('Worker', FakeWorker)
vi.stubGlobal('document', { baseURI: 'file:///app/index.html' })
afterEach(() => {
  // The crash makes the client drop its worker and whatever still waits, so the next test starts
  // with a new one.
  workers.at(-1)?.crash()
  workers = []
})

const hear = (id = 'whisper-base') =>
  transcribeAudio(Float32Array.of(1, 2), getVoiceModel(id)!, 'int8').catch(String)

test.each([
  ['stays after a text', { text: 'one' }, 'whisper-base', [false]],
  [
    'stays when it lacks a graphics card',
    { error: VOICE_NEEDS_GPU_ERROR },
    'whisper-base',
    [false],
  ],
  ['is replaced after a failure', { error: 'damaged' }, 'whisper-base', [true, false]],
  ['is replaced for another model', { text: 'one' }, 'parakeet-v2', [true, false]],
])('the worker %s, and a waiting request keeps its sound', async (_, reply, nextModel, ended) => {
  // The second request stays in the client until the first is answered, and only then can another
  // model's key replace the worker.
  const outcomes = Promise.all([hear(), hear(nextModel)])
  workers[0]!.reply(reply)
  expect(workers.map(({ isEnded }) => isEnded)).toEqual(ended)
  expect(workers.at(-1)!.requests.at(-1)!.audio).toEqual(Float32Array.of(1, 2))
  workers.at(-1)!.reply({ text: 'two' })
  expect(await outcomes).toEqual(['text' in reply ? reply.text : `Error: ${reply.error}`, 'two'])
})

test('a worker that dies fails all who wait, and the next request gets a new one', async () => {
  const outcomes = Promise.all([hear(), hear()])
  workers[0]!.crash()
  expect(await outcomes).toEqual(Array(2).fill('Error: Voice worker failed'))
  const next = hear()
  workers[1]!.reply({ text: 'again' })
  expect(await next).toBe('again')
})
