import type { VoiceDevice, VoicePrecision } from './settings'

export interface VoiceModel {
  id: string
  engine: 'parakeet' | 'pipeline'
  repo: string
  languages: 'en' | 'multi'
  license: string
  defaultPrecision: VoicePrecision
  precisions: VoicePrecision[]
  approxSizeMb: Record<VoicePrecision, number>
  noteKey: string
}

export interface VoiceModelManifest {
  id: string
  precision: VoicePrecision
  repo: string
  files: string[]
  installedAt: string
}

export interface VoiceDownloadProgress {
  completedFiles: number
  totalFiles: number
  receivedBytes: number
  totalBytes: null
  currentFile: string
}

export interface VoiceInstallProgress {
  modelId: string
  precision: VoicePrecision
  phase: 'downloading' | 'done' | 'error'
  progress: VoiceDownloadProgress
  error?: string
}

export interface VoiceStatus {
  catalog: VoiceModel[]
  installed: VoiceModelManifest[]
  selectedModel: string | null
  selectedPrecision: VoicePrecision
  device: VoiceDevice
  restartRequired: boolean
}

export interface VoiceInstallRequest {
  modelId: string
  precision: VoicePrecision
}

export interface VoiceSelectRequest {
  modelId: string | null
  precision: VoicePrecision
}
