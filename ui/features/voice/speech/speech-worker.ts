import type { VoicePrecision } from '../../../../shared/types/settings'
import { messageOf } from '../../../../shared/values'
import { TARGET_SAMPLE_RATE } from '../audio/samples'
import { probeGpu } from '../gpu'
import {
  type Engine,
  type SpeechWorkerReply,
  type SpeechWorkerRequest,
  VOICE_NEEDS_GPU_ERROR,
} from './protocol'

// The page sends one request at a time, and all for the same model.

/** Less is no word, and too little for the models' first layers: a key that was only tapped. */
const MIN_SAMPLES = TARGET_SAMPLE_RATE / 10

let engine: Engine | undefined

async function resolveDevice(precision: VoicePrecision): Promise<'wasm' | 'webgpu'> {
  if (precision === 'int8') return 'wasm'
  if (!(await probeGpu()).available) throw new Error(VOICE_NEEDS_GPU_ERROR)
  return 'webgpu'
}

async function loadEngine({ model, precision, wasmBaseUrl }: SpeechWorkerRequest): Promise<Engine> {
  const options = { model, precision, wasmBaseUrl, device: await resolveDevice(precision) }
  return model.engine === 'parakeet'
    ? (await import('./parakeet-engine')).loadParakeet(options)
    : (await import('./pipeline-engine')).loadPipeline(options)
}

async function answer(request: SpeechWorkerRequest): Promise<SpeechWorkerReply> {
  const { id, audio } = request
  if (audio.length < MIN_SAMPLES) return { id, text: '' }
  try {
    engine ??= await loadEngine(request)
    return { id, text: (await engine(audio)).trim() }
  } catch (error) {
    return { id, error: messageOf(error) }
  }
}

self.onmessage = async ({ data }) => self.postMessage(await answer(data))

// When the graphics card is lost, the runtime may reject a promise that nobody holds, and never
// answer. Thrown here, it reaches the page as this worker's error.
self.onunhandledrejection = ({ reason }) => {
  throw reason
}
