/*
 * Shows the voice settings: where speech recognition runs and which models can be installed. It
 * needs two answers, the voice status from the store and a probe of the graphics card, and shows
 * the controls once both are there. Together they decide whether the GPU is used, which in turn
 * sets the precision offered in each model row and the text under the device choice.
 */
import './voice.css'
import { useEffect, useRef, useState } from 'react'
import { VOICE_DEVICES } from '../../../../shared/settings/voice-models'
import type { VoiceStatus } from '../../../../shared/types/voice'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { type GpuProbeResult, probeGpu } from '../../voice/gpu'
import { VoiceModelRow } from './model-row'

export function VoiceSettings() {
  const { t } = useTranslation()
  const status = useAppStore((state) => state.voiceStatus)
  const error = useAppStore((state) => state.voiceError)
  const isWanted = useAppStore((state) => state.isVoiceSetupWanted)
  const [gpu, setGpu] = useState<GpuProbeResult | null>(null)
  const element = useRef<HTMLDivElement>(null)
  // Being a constant, this also narrows status and gpu to non-null wherever it is tested.
  const isLoaded = status !== null && gpu !== null

  // The two requests run side by side and may finish in either order.
  useEffect(() => {
    void useAppStore.getState().loadVoiceStatus()
    void probeGpu().then(setGpu)
  }, [])

  // The outer element is rendered during loading too, so a request to show this section is met
  // without waiting for the data. Its tabIndex of -1 lets it take focus from code, and
  // preventScroll keeps the position that scrollIntoView has just set. The store is told last that
  // the request has been met.
  useEffect(() => {
    if (!isWanted) return
    element.current?.closest('section')?.scrollIntoView()
    element.current?.focus({ preventScroll: true })
    useAppStore.getState().markVoiceSetupShown()
  }, [isWanted])

  // Used in both states: before loading is complete it replaces the loading line, afterwards it
  // stands between the device choice and the models.
  const errorLine = error && (
    <p role="alert" className="notice error small">
      {error}
    </p>
  )
  // Choosing 'cpu' wins even if a card is available. Any other choice still falls back to the
  // processor, and so to int8 models, when the probe finds no card.
  const runsOnGpu = isLoaded && status.device !== 'cpu' && gpu.available

  return (
    <div ref={element} className="voice-settings" tabIndex={-1}>
      {isLoaded ? (
        <>
          <p className="muted small">{t('settings.voice.intro')}</p>
          <DeviceChoice status={status} gpu={runsOnGpu ? gpu : null} />
          {errorLine}
          <ul className="voice-models">
            {status.catalog.map((model) => (
              <VoiceModelRow
                key={model.id}
                model={model}
                installed={status.installed.find(({ id }) => id === model.id)}
                isSelected={status.selectedModel === model.id}
                precision={runsOnGpu ? 'fp16' : 'int8'}
              />
            ))}
          </ul>
        </>
      ) : (
        errorLine || <p className="muted">{t('common.loading')}</p>
      )}
    </div>
  )
}

/** `gpu` is the graphics card that the choice leads to, if any. */
function DeviceChoice({ status, gpu }: { status: VoiceStatus; gpu: GpuProbeResult | null }) {
  // A null gpu has two causes, which the text keeps apart: the user chose 'cpu', or chose
  // otherwise and no card is available.
  const { t } = useTranslation()
  return (
    <>
      <div className="settings-line">
        <span className="settings-label">{t('settings.voice.runOn')}</span>
        <div role="tablist" className="voice-devices" aria-label={t('settings.voice.runOn')}>
          {VOICE_DEVICES.map((device) => (
            <button
              key={device}
              type="button"
              role="tab"
              className="quiet"
              aria-selected={device === status.device}
              onClick={() => useAppStore.getState().setVoiceDevice(device)}
            >
              {t(`settings.voice.device.${device}`)}
            </button>
          ))}
        </div>
      </div>
      <p className="muted small">
        {gpu
          ? t('settings.voice.runtimeGpu', { name: gpu.name ?? t('settings.voice.gpuUnnamed') })
          : t(
              status.device === 'cpu'
                ? 'settings.voice.runtimeCpu'
                : 'settings.voice.runtimeCpuNoGpu',
            )}
      </p>
      {status.restartRequired && (
        <p role="status" className="notice warning small">
          {t('settings.voice.restartRequired')}
        </p>
      )}
    </>
  )
}
