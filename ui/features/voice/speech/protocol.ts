import {
  VOICE_PROTOCOL_HOST,
  VOICE_PROTOCOL_SCHEME,
} from '../../../../shared/settings/voice-models'
import type { VoicePrecision } from '../../../../shared/types/settings'
import type { VoiceModel } from '../../../../shared/types/voice'

export const VOICE_MODEL_BASE_URL = `${VOICE_PROTOCOL_SCHEME}://${VOICE_PROTOCOL_HOST}/`

/** The worker's error when a model in half precision finds no graphics card. */
export const VOICE_NEEDS_GPU_ERROR = 'voice-needs-gpu'

export interface SpeechWorkerRequest {
  id: number
  /** Mono, at 16 kHz. */
  audio: Float32Array
  model: VoiceModel
  precision: VoicePrecision
  wasmBaseUrl: string
}

export type SpeechWorkerReply = { id: number; text: string } | { id: number; error: string }

/** A model that is loaded. */
export type Engine = (audio: Float32Array) => Promise<string>

export interface EngineOptions extends Omit<SpeechWorkerRequest, 'id' | 'audio'> {
  device: 'wasm' | 'webgpu'
}
