import { env, pipeline } from '@huggingface/transformers'
import { splitAtQuiet, TARGET_SAMPLE_RATE } from '../audio/samples'
import { GPU_POWER_PREFERENCE } from '../gpu'
import { joinTranscript } from '../transcript'
import { hearMoonshine } from './moonshine'
import { type Engine, type EngineOptions, VOICE_MODEL_BASE_URL } from './protocol'
import { hearWhisper } from './whisper'

/** Whisper drops the rest without a word, and Moonshine begins to repeat itself. */
const MAX_SAMPLES = 30 * TARGET_SAMPLE_RATE

/** Runs Whisper and Moonshine. */
export async function loadPipeline(options: EngineOptions): Promise<Engine> {
  const { model, precision, wasmBaseUrl, device } = options
  env.allowLocalModels = true
  env.allowRemoteModels = false
  env.useBrowserCache = false
  env.localModelPath = VOICE_MODEL_BASE_URL
  env.backends.onnx.wasm!.wasmPaths = wasmBaseUrl
  env.backends.onnx.webgpu!.powerPreference = GPU_POWER_PREFERENCE
  const recognizer = await pipeline('automatic-speech-recognition', model.id, {
    dtype: precision === 'int8' ? 'q8' : 'fp16',
    device,
    // With this rewriting the runtime refuses the 8-bit decoders: "Missing required scale".
    session_options: { extra: { session: { disable_quant_qdq: '1' } } },
  })
  const isWhisper = recognizer.model.config.model_type === 'whisper'
  const hear = isWhisper ? hearWhisper(recognizer) : hearMoonshine(recognizer)
  return async (audio) => {
    const texts: string[] = []
    for (const piece of splitAtQuiet(audio, MAX_SAMPLES)) texts.push(await hear(piece))
    return joinTranscript(...texts)
  }
}
