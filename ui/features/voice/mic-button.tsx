/*
 * Renders the dictation button and sends clicks and shortcuts through the same `obey`, which
 * decides by phase and readiness whether to pass a command on, ignore it or open the voice setup.
 * The button keeps no state of its own: icon, title and alert follow from the phase, readiness and
 * error it is given.
 */
import './mic-button.css'
import { LoaderCircle, Mic, MicOff, Square } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { onVoiceShortcut, type VoiceShortcutCommand } from '../../commands/voice-shortcut'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { VOICE_NEEDS_GPU_ERROR } from './speech/protocol'
import type { VoiceDictation } from './use-voice-dictation'

/** Starts and stops dictation, by a click or by the voice shortcuts. */
export function VoiceMicButton({
  dictation,
  disabled,
}: {
  dictation: VoiceDictation
  disabled: boolean
}) {
  const { t } = useTranslation()
  const { phase, ready, error } = dictation
  const isIdle = phase === 'idle'

  // An open microphone can always be closed, whatever became of the agent or the model meanwhile.
  function obey(command: VoiceShortcutCommand) {
    // A release passes even when idle, because the phase stays idle while the microphone opens and
    // the key may come up in that time.
    if (command === 'release' || !isIdle) dictation[command]()
    else if (disabled) return
    else if (ready) dictation[command]()
    else useAppStore.getState().openVoiceSetup()
  }
  // Sees the props of the latest render, though the effect subscribes only once.
  const onShortcut = useEffectEvent(obey)
  useEffect(() => onVoiceShortcut((command) => onShortcut(command)), [])

  // While the model isn't ready the error stays hidden, and the button offers the setup instead.
  const failure =
    error !== null && ready
      ? t('chat.voice.errorTitle', {
          error: error === VOICE_NEEDS_GPU_ERROR ? t('chat.voice.needsGpu') : error,
        })
      : null
  const label = {
    idle: t(ready ? 'chat.voice.startTitle' : 'chat.voice.setUpTitle'),
    recording: t('chat.voice.stopTitle'),
    transcribing: t('chat.voice.transcribing'),
  }[phase]

  return (
    <>
      <IconButton
        className="mic-button"
        title={phase === 'transcribing' ? label : (failure ?? label)}
        label={label}
        disabled={phase === 'transcribing' || (isIdle && disabled)}
        onClick={() => obey('toggle')}
      >
        {isIdle && (failure ? <MicOff className="mic-alarm" /> : <Mic />)}
        {phase === 'recording' && <Square className="mic-alarm pulsing" fill="currentColor" />}
        {phase === 'transcribing' && <LoaderCircle className="spinning" />}
      </IconButton>
      {failure && (
        <span role="alert" className="visually-hidden">
          {failure}
        </span>
      )}
    </>
  )
}
