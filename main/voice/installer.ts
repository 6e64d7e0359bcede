import { rm } from 'node:fs/promises'
import { type InTurn, inTurn } from '../../shared/in-turn'
import type { VoicePrecision } from '../../shared/types/settings'
import type { VoiceModel } from '../../shared/types/voice'
import { endsWithApp } from '../base/lifetime'
import { type DownloadOptions, downloadVoiceModel } from './download'
import { getIncomingDir, removeVoiceModel } from './model-store'

/** One download at a time, and one change at a time to each model's folder. */
export class VoiceInstaller {
  private running: { modelId: string; controller: AbortController } | null = null
  private readonly turns = new Map<string, InTurn>()
  /** A killed application may have left a gigabyte there. */
  private readonly swept = rm(getIncomingDir(), { recursive: true, force: true }).catch(() => {})

  /** Takes the place of the download that is running. */
  async install(
    model: VoiceModel,
    precision: VoicePrecision,
    onProgress: DownloadOptions['onProgress'],
  ): Promise<void> {
    this.cancel()
    const controller = new AbortController()
    this.running = { modelId: model.id, controller }
    const download = this.change(model.id, () =>
      downloadVoiceModel(model, precision, { signal: controller.signal, onProgress }),
    )
    const ended = endsWithApp('download of a speech model', () => {
      controller.abort()
      return download.catch(() => {})
    })
    try {
      await download
    } finally {
      ended()
      if (this.running?.controller === controller) this.running = null
    }
  }

  cancel(): void {
    this.running?.controller.abort()
    this.running = null
  }

  remove(modelId: string): Promise<void> {
    if (this.running?.modelId === modelId) this.cancel()
    return this.change(modelId, () => removeVoiceModel(modelId))
  }

  private change(modelId: string, work: () => Promise<void>): Promise<void> {
    const turn = this.turns.get(modelId) ?? inTurn()
    this.turns.set(modelId, turn)
    return turn(() => this.swept.then(work))
  }
}
