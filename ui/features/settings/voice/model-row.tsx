/*
 * Renders one voice model as a list row with its facts, its buttons and its download progress.
 * What is installed, selected and suitable comes in through props, while the busy models and the
 * running download are read from the store. The buttons call store actions, and the row changes
 * when the store or the props do.
 */
import { Check, Download, LoaderCircle, Trash2 } from 'lucide-react'
import { isVoicePrecision, type VoiceModelId } from '../../../../shared/settings/voice-models'
import type { VoicePrecision } from '../../../../shared/types/settings'
import type {
  VoiceDownloadProgress,
  VoiceModel,
  VoiceModelManifest,
} from '../../../../shared/types/voice'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'

export function VoiceModelRow({
  model,
  installed,
  isSelected,
  precision,
}: {
  model: VoiceModel
  /**
   * Undefined when the model is not installed.
   */
  installed: VoiceModelManifest | undefined
  isSelected: boolean
  /** The one that suits this computer. */
  precision: VoicePrecision
}) {
  const { t } = useTranslation()
  const id = model.id as VoiceModelId
  const busyModels = useAppStore((state) => state.busyVoiceModels)
  // Gives null while another model is downloading, so the bar shows only in the row it belongs to.
  const progress = useAppStore(({ voiceDownload }) =>
    voiceDownload?.modelId === id ? voiceDownload.progress : null,
  )
  const { installVoiceModel, selectVoiceModel, removeVoiceModel } = useAppStore.getState()
  // Using and removing wait only for this model, whereas the install button is disabled while any
  // model is busy.
  const isBusy = busyModels.includes(id)
  const name = t(`voice.models.${id}.name`)
  // Null when nothing is installed, but also when the manifest names a precision that
  // isVoicePrecision rejects. Such a model can't be selected, yet it can be removed or fetched
  // again.
  const stored = isVoicePrecision(installed?.precision) ? installed.precision : null
  // The size is that of the precision that suits this computer, not of the stored one. With int8
  // stored and fp16 suitable, the line gives the fp16 size and the int8 label, and the button
  // offers the fp16 version.
  const facts = [
    t(model.languages === 'multi' ? 'settings.voice.multilingual' : 'settings.voice.englishOnly'),
    t('settings.voice.sizeMb', { mb: model.approxSizeMb[precision] }),
    model.license,
    ...(stored ? [t(`settings.voice.precision.${stored}`)] : []),
  ]

  return (
    <li className={`settings-line${isSelected ? ' voice-model-selected' : ''}`} aria-label={name}>
      <div className="voice-model-about">
        <div className="settings-line">
          <h3>{name}</h3>
          {isSelected && (
            <span className="badge info">
              <Check />
              {t('settings.voice.selected')}
            </span>
          )}
        </div>
        <p className="small">{t(`voice.models.${id}.note`)}</p>
        <p className="muted small">{facts.join(' · ')}</p>
      </div>
      {stored !== precision && (
        <button
          type="button"
          disabled={busyModels.length > 0}
          onClick={() => installVoiceModel(id, precision)}
        >
          {isBusy ? <LoaderCircle className="spinning" /> : <Download />}
          {installed
            ? t('settings.voice.getVersion', {
                version: t(`settings.voice.precision.${precision}`),
              })
            : t('settings.voice.install')}
        </button>
      )}
      {stored && !isSelected && (
        <button type="button" disabled={isBusy} onClick={() => selectVoiceModel(id, stored)}>
          {t('settings.voice.use')}
        </button>
      )}
      {installed && (
        <IconButton
          title={t('settings.voice.remove')}
          disabled={isBusy}
          onClick={() => removeVoiceModel(id)}
        >
          <Trash2 />
        </IconButton>
      )}
      {progress && <DownloadBar {...progress} />}
    </li>
  )
}

/**
 * Progress counts files, not bytes, so the bar stands still during a large file and then jumps. 3
 * of 8 files gives 37.5, shown as 38 percent. The total must be above zero for the division to
 * give a usable width.
 */
function DownloadBar({ completedFiles: done, totalFiles: total }: VoiceDownloadProgress) {
  const { t } = useTranslation()
  const text = t('settings.voice.downloading', { done, total })
  const percent = Math.round((100 * done) / total)
  return (
    <div className="voice-download">
      <div role="progressbar" aria-label={text} aria-valuenow={percent}>
        <div style={{ width: `${percent}%` }} />
      </div>
      <p className="muted small">{text}</p>
    </div>
  )
}
