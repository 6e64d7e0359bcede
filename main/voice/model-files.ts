import { parakeetFiles } from '../../shared/settings/voice-models'
import type { VoicePrecision } from '../../shared/types/settings'
import type { VoiceModel } from '../../shared/types/voice'

type Engine = VoiceModel['engine']

const PIPELINE_SUFFIXES = { int8: '_quantized', fp16: '_fp16' }

/** No folder and no drive in the name: whatever the hub lists, it stays in the model's folder. */
const TOP_LEVEL_TEXT = /^[^/\\:]*\.(json|txt)$/

/** Without any of these the engine can't run. */
export function requiredVoiceModelFiles(engine: Engine, precision: VoicePrecision): string[] {
  if (engine === 'parakeet') return Object.values(parakeetFiles(precision))
  const suffix = PIPELINE_SUFFIXES[precision]
  return [`onnx/encoder_model${suffix}.onnx`, `onnx/decoder_model_merged${suffix}.onnx`]
}

/** A repository holds its model in many precisions; these files make up one of them. */
export function selectVoiceModelFiles(
  engine: Engine,
  precision: VoicePrecision,
  repoFiles: string[],
): string[] {
  const required = requiredVoiceModelFiles(engine, precision)
  const isConfiguration = (path: string) =>
    engine === 'parakeet' ? path === 'config.json' : TOP_LEVEL_TEXT.test(path)
  return repoFiles.filter((path) => required.includes(path) || isConfiguration(path))
}
