/*
 * Turns a table of voice models into the list that getVoiceModel searches, and names the
 * precisions and devices that a setting may have. The table is the one source for both the id type
 * and the model records, so a new row reaches both.
 */
import type { VoiceDevice, VoicePrecision } from '../types/settings'
import type { VoiceModel } from '../types/voice'

export const VOICE_PRECISIONS = ['int8', 'fp16'] as const satisfies readonly VoicePrecision[]
export const VOICE_DEVICES = ['auto', 'cpu', 'gpu'] as const satisfies readonly VoiceDevice[]

/**
 * The cast is only there for the parameter type of includes; a value of any other type simply
 * gives false.
 */
export const isVoicePrecision = (value: unknown): value is VoicePrecision =>
  VOICE_PRECISIONS.includes(value as VoicePrecision)

export const isVoiceDevice = (value: unknown): value is VoiceDevice =>
  VOICE_DEVICES.includes(value as VoiceDevice)

/** The page reads the installed models' files at `vell-voice://model/ID/FILE`. */
export const VOICE_PROTOCOL_SCHEME = 'vell-voice'
export const VOICE_PROTOCOL_HOST = 'model'

// biome-ignore format: a table
const CATALOG = [
  ['moonshine-base', 'pipeline', 'onnx-community/moonshine-base-ONNX', 'en', 'MIT', 63, 201],
  ['moonshine-tiny', 'pipeline', 'onnx-community/moonshine-tiny-ONNX', 'en', 'MIT', 28, 92],
  ['whisper-base', 'pipeline', 'onnx-community/whisper-base', 'multi', 'Apache-2.0', 77, 146],
  ['whisper-small', 'pipeline', 'onnx-community/whisper-small', 'multi', 'Apache-2.0', 249, 485],
  ['parakeet-v3', 'parakeet', 'ysdede/parakeet-tdt-0.6b-v3-onnx', 'multi', 'CC-BY-4.0', 670, 1275],
  ['parakeet-v2', 'parakeet', 'ysdede/parakeet-tdt-0.6b-v2-onnx', 'en', 'CC-BY-4.0', 661, 1257],
] as const

/**
 * The union of the first column. It holds the exact ids, and not just string, because the table is
 * "as const".
 */
export type VoiceModelId = (typeof CATALOG)[number][0]

/**
 * The last two columns are sizes by precision, so moonshine-base gets { int8: 63, fp16: 201 }. The
 * note's key is built from the id, so a new row needs a text under its own key.
 */
export const VOICE_MODELS: readonly VoiceModel[] = CATALOG.map(
  ([id, engine, repo, languages, license, int8, fp16]) => ({
    id,
    engine,
    repo,
    languages,
    license,
    defaultPrecision: 'int8',
    precisions: [...VOICE_PRECISIONS],
    approxSizeMb: { int8, fp16 },
    noteKey: `voice.models.${id}.note`,
  }),
)

/**
 * Each call gives a new array that a caller may sort or cut, but the model objects in it are
 * shared.
 */
export const listVoiceModels = (): VoiceModel[] => [...VOICE_MODELS]

/**
 * The id must match exactly; null or an unknown id gives undefined.
 */
export const getVoiceModel = (id: unknown): VoiceModel | undefined =>
  VOICE_MODELS.find((model) => model.id === id)

/** What the Parakeet engine reads, by the names that the files have in the model's repository. */
export const parakeetFiles = (precision: VoicePrecision) => ({
  encoder: `encoder-model.${precision}.onnx`,
  decoder: `decoder_joint-model.${precision}.onnx`,
  vocabulary: 'vocab.txt',
  preprocessor: 'nemo128.onnx',
})
