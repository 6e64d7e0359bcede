import { env } from 'onnxruntime-web'
import { ParakeetModel } from 'parakeet.js'
import { parakeetFiles } from '../../../../shared/settings/voice-models'
import { TARGET_SAMPLE_RATE } from '../audio/samples'
import { type Engine, type EngineOptions, VOICE_MODEL_BASE_URL } from './protocol'

const PARAKEET_GPU_BACKEND = 'webgpu-hybrid'
/** Without it the package answers no words, only a text that lacks the spaces before "ä" or "д". */
const OPTIONS = { returnTimestamps: true }

/** A mark that stands alone belongs to the word before it. */
const joinWords = (words: string[]): string => words.join(' ').replace(/ (?=[.,:;!?…]+( |$))/g, '')

export async function loadParakeet(options: EngineOptions): Promise<Engine> {
  const { model, precision, wasmBaseUrl, device } = options
  // The package has an option for it, but ignores that and would fetch the runtime from the network.
  env.wasm.wasmPaths = wasmBaseUrl
  const folder = `${VOICE_MODEL_BASE_URL}${model.id}/`
  const files = parakeetFiles(precision)
  const parakeet = await ParakeetModel.fromUrls({
    encoderUrl: folder + files.encoder,
    decoderUrl: folder + files.decoder,
    tokenizerUrl: folder + files.vocabulary,
    preprocessorUrl: folder + files.preprocessor,
    backend: device === 'webgpu' ? PARAKEET_GPU_BACKEND : 'wasm',
    preprocessorBackend: 'onnx',
  })
  return async (audio) => {
    const { words } = await parakeet.transcribe(audio, TARGET_SAMPLE_RATE, OPTIONS)
    return joinWords(words.map(({ text }) => text))
  }
}
