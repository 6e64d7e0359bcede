import type { Broadcast } from '../../shared/bridge/contract'
import {
  getVoiceModel,
  isVoicePrecision,
  listVoiceModels,
} from '../../shared/settings/voice-models'
import type { VoiceModel, VoiceStatus } from '../../shared/types/voice'
import { isRecord, messageOf } from '../../shared/values'
import { appLog } from '../base/app-log'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import { loadAppSettings, saveAppSettings } from '../settings/app-settings'
import { NO_PROGRESS } from './download'
import { voiceGpuRestartRequired } from './gpu-switches'
import { VoiceInstaller } from './installer'
import { listInstalledVoiceModels } from './model-store'

const BAD_MODEL_ID = 'modelId must be a string'
const BAD_PRECISION = 'precision must be int8 or fp16'

function requireModel(id: string): VoiceModel {
  const model = getVoiceModel(id)
  check(model, `Unknown voice model: ${id}`)
  return model
}

async function buildStatus(): Promise<VoiceStatus> {
  const [settings, installed] = await Promise.all([loadAppSettings(), listInstalledVoiceModels()])
  return {
    catalog: listVoiceModels(),
    installed,
    selectedModel: settings.voiceModel,
    selectedPrecision: settings.voicePrecision,
    device: settings.voiceDevice,
    restartRequired: voiceGpuRestartRequired(process.platform, settings.voiceDevice),
  }
}

export function registerVoiceHandlers({ broadcast }: { broadcast: Broadcast }): void {
  const installer = new VoiceInstaller()

  handle('voice:status', buildStatus)

  handle('voice:install', async (request) => {
    check(isRecord(request), 'install request must be an object')
    const { modelId, precision } = request
    check(isString(modelId), BAD_MODEL_ID)
    check(isVoicePrecision(precision), BAD_PRECISION)
    const model = requireModel(modelId)
    check(model.precisions.includes(precision), `${modelId} does not offer precision ${precision}`)

    const event = { modelId, precision, progress: NO_PROGRESS }
    try {
      await installer.install(model, precision, (progress) =>
        broadcast('event:voice-progress', { ...event, phase: 'downloading', progress }),
      )
    } catch (error) {
      broadcast('event:voice-progress', { ...event, phase: 'error', error: messageOf(error) })
      appLog.error('voice', `Install of ${modelId}/${precision} failed`, error)
      throw error
    }
    broadcast('event:voice-progress', { ...event, phase: 'done' })
    return buildStatus()
  })

  handle('voice:cancel', () => installer.cancel())

  handle('voice:remove', async (modelId) => {
    check(isString(modelId), BAD_MODEL_ID)
    await installer.remove(requireModel(modelId).id)
    const { voiceModel } = await loadAppSettings()
    if (voiceModel === modelId) await saveAppSettings({ voiceModel: null })
    return buildStatus()
  })

  handle('voice:select', async (request) => {
    check(isRecord(request), 'select request must be an object')
    const { modelId, precision } = request
    check(modelId === null || isString(modelId), 'modelId must be a string or null')
    if (modelId !== null) requireModel(modelId)
    check(isVoicePrecision(precision), BAD_PRECISION)
    await saveAppSettings({ voiceModel: modelId, voicePrecision: precision })
    return buildStatus()
  })
}
