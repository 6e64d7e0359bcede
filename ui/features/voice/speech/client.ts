import type { VoicePrecision } from '../../../../shared/types/settings'
import type { VoiceModel } from '../../../../shared/types/voice'
import { t } from '../../../i18n'
import { type SpeechWorkerReply, type SpeechWorkerRequest, VOICE_NEEDS_GPU_ERROR } from './protocol'

interface Pending {
  request: SpeechWorkerRequest
  resolve(text: string): void
  reject(error: Error): void
}

/** Only the first is with the worker. The others keep their sound here, in case that one must go. */
const pending: Pending[] = []
let current: { worker: Worker; key: string } | null = null
let nextId = 0

const voiceEngineKey = ({ model, precision }: SpeechWorkerRequest) => `${model.id}:${precision}`

/** Requests are answered in their order. `audio` is handed over, and empty afterwards. */
export function transcribeAudio(
  audio: Float32Array,
  model: VoiceModel,
  precision: VoicePrecision,
): Promise<string> {
  const wasmBaseUrl = new URL('voice-wasm/', document.baseURI).href
  const request = { id: nextId++, audio, model, precision, wasmBaseUrl }
  return new Promise((resolve, reject) => {
    pending.push({ request, resolve, reject })
    if (pending.length === 1) sendFirst()
  })
}

function sendFirst(): void {
  const request = pending[0]?.request
  if (!request) return
  try {
    getWorker(voiceEngineKey(request)).postMessage(request, [request.audio.buffer])
  } catch (error) {
    failAll(error as Error)
  }
}

/** A worker serves one model: only its end gives that model's memory back. */
function getWorker(key: string): Worker {
  if (current?.key === key) return current.worker
  dropWorker()
  const worker = new Worker(new URL('./speech-worker.ts', import.meta.url), { type: 'module' })
  worker.onmessage = ({ data }) => takeReply(data)
  worker.onerror = (event) => {
    event.preventDefault()
    if (current?.worker !== worker) return
    failAll(new Error(event.message || t('errors.voice.workerFailed')))
  }
  current = { worker, key }
  return worker
}

function dropWorker(): void {
  current?.worker.terminate()
  current = null
}

function takeReply(reply: SpeechWorkerReply): void {
  if (pending[0]?.request.id !== reply.id) return
  const { resolve, reject } = pending.shift()!
  if ('text' in reply) {
    resolve(reply.text)
  } else {
    // The pipeline library chains all its work on one promise: after one failure, all fail.
    if (reply.error !== VOICE_NEEDS_GPU_ERROR) dropWorker()
    reject(new Error(reply.error))
  }
  sendFirst()
}

function failAll(error: Error): void {
  dropWorker()
  for (const { reject } of pending.splice(0)) reject(error)
}
