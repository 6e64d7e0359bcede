import {
  type AutomaticSpeechRecognitionPipeline,
  env,
  pipeline,
  type Tensor,
} from '@huggingface/transformers'
import { splitAtQuiet, TARGET_SAMPLE_RATE } from '../audio/samples'
import { GPU_POWER_PREFERENCE } from '../gpu'
import { joinTranscript } from '../transcript'
import { type Engine, type EngineOptions, VOICE_MODEL_BASE_URL } from './protocol'

type Recognizer = AutomaticSpeechRecognitionPipeline

/** Whisper hears no more at once, and drops the rest without a word. */
const WHISPER_SAMPLES = 30 * TARGET_SAMPLE_RATE
/** More than anybody says. The limit ends a model that repeats itself. */
const MOONSHINE_TOKENS_A_SECOND = 6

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
  const run = recognizer.model.config.model_type === 'whisper' ? runWhisper : runMoonshine
  return (audio) => run(recognizer, audio)
}

async function runMoonshine(recognizer: Recognizer, audio: Float32Array): Promise<string> {
  // The library rounds down, which leaves a short word no token at all.
  const seconds = Math.ceil(audio.length / TARGET_SAMPLE_RATE)
  return (await recognizer(audio, { max_new_tokens: seconds * MOONSHINE_TOKENS_A_SECOND })).text
}

async function runWhisper(recognizer: Recognizer, audio: Float32Array): Promise<string> {
  const texts: string[] = []
  for (const piece of splitAtQuiet(audio, WHISPER_SAMPLES)) {
    const language = await detectLanguage(recognizer, piece)
    texts.push((await recognizer(piece, { language })).text)
  }
  return joinTranscript(...texts)
}

/** The library would take English. Left to itself, the model names the language in its first token. */
async function detectLanguage(
  { model, processor }: Recognizer,
  audio: Float32Array,
): Promise<string | undefined> {
  const config = model.generation_config as {
    decoder_start_token_id: number
    lang_to_id?: Record<string, number>
  } | null
  if (!config?.lang_to_id) return undefined
  const tokens = (await model.generate({
    inputs: (await processor(audio)).input_features,
    decoder_input_ids: [config.decoder_start_token_id],
    max_new_tokens: 1,
  })) as Tensor
  const named = Number(tokens.data.at(-1))
  const [token] = Object.entries(config.lang_to_id).find(([, id]) => id === named) ?? []
  // Such as "<|de|>".
  return token?.slice(2, -2)
}
