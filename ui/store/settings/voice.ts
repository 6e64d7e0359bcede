import type { VoiceDevice, VoicePrecision } from '../../../shared/types/settings'
import type { VoiceInstallProgress, VoiceStatus } from '../../../shared/types/voice'
import { isSameData } from '../../../shared/values'
import { formatIpcError } from '../../failures'
import { createStaleGuard } from '../stale-guard'
import type { Slice } from '../store'

/** The speech models. A download takes minutes, and goes on when the settings are left. */
export interface VoiceSlice {
  voiceStatus: VoiceStatus | null
  /** The models that are being installed or removed. */
  busyVoiceModels: string[]
  voiceDownload: VoiceInstallProgress | null
  /** Why the last action failed, until the next one. */
  voiceError: string | null
  /** The settings were opened to set up dictation, and have yet to show that section. */
  isVoiceSetupWanted: boolean
  loadVoiceStatus: () => Promise<void>
  /** Selects the model when it is there. */
  installVoiceModel: (modelId: string, precision: VoicePrecision) => Promise<void>
  selectVoiceModel: (modelId: string, precision: VoicePrecision) => Promise<void>
  removeVoiceModel: (modelId: string) => Promise<void>
  setVoiceDevice: (device: VoiceDevice) => Promise<void>
  openVoiceSetup: () => void
  markVoiceSetupShown: () => void
}

export const createVoiceSlice: Slice<VoiceSlice> = (set, get) => {
  const statusLoads = createStaleGuard()

  async function act(action: () => Promise<unknown>): Promise<void> {
    set({ voiceError: null })
    await action().catch((error) => set({ voiceError: formatIpcError(error) }))
    await get().loadVoiceStatus()
  }

  async function actOn(modelId: string, action: () => Promise<unknown>): Promise<void> {
    if (get().busyVoiceModels.includes(modelId)) return
    set(({ busyVoiceModels }) => ({ busyVoiceModels: [...busyVoiceModels, modelId] }))
    await act(action)
    set(({ busyVoiceModels }) => ({
      busyVoiceModels: busyVoiceModels.filter((id) => id !== modelId),
    }))
  }

  return {
    voiceStatus: null,
    busyVoiceModels: [],
    voiceDownload: null,
    voiceError: null,
    isVoiceSetupWanted: false,
    loadVoiceStatus: async () => {
      const isLatest = statusLoads.begin()
      try {
        const voiceStatus = await window.vellDesktop.voice.status()
        if (isLatest() && !isSameData(voiceStatus, get().voiceStatus)) set({ voiceStatus })
      } catch (error) {
        if (isLatest()) set({ voiceError: formatIpcError(error) })
      }
    },
    installVoiceModel: (modelId, precision) =>
      actOn(modelId, async () => {
        const { voice } = window.vellDesktop
        const stopListening = voice.onProgress((event) =>
          set({ voiceDownload: event.phase === 'downloading' ? event : null }),
        )
        try {
          await voice.install({ modelId, precision })
          await voice.select({ modelId, precision })
        } finally {
          stopListening()
          set({ voiceDownload: null })
        }
      }),
    selectVoiceModel: (modelId, precision) =>
      act(() => window.vellDesktop.voice.select({ modelId, precision })),
    removeVoiceModel: (modelId) => actOn(modelId, () => window.vellDesktop.voice.remove(modelId)),
    setVoiceDevice: (voiceDevice) => act(() => get().saveSettings({ voiceDevice })),
    openVoiceSetup: () => {
      set({ isVoiceSetupWanted: true })
      get().setCurrentView('settings')
    },
    markVoiceSetupShown: () => set({ isVoiceSetupWanted: false }),
  }
}
