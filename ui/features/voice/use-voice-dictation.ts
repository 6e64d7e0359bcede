/*
 * Ties one DictationController to a React component: its state changes land in component state,
 * and its actions are returned beside them. The controller outlives single renders, so it is given
 * functions that look up the voice status and the handlers when it asks. The status is loaded on
 * mount and again when the current view changes.
 */
import { useEffect, useRef, useState } from 'react'
import { isVoicePrecision } from '../../../shared/settings/voice-models'
import type { VoiceStatus } from '../../../shared/types/voice'
import { useAppStore } from '../../store'
import { VoiceRecorder } from './audio/recorder'
import {
  DictationController,
  type DictationHandlers,
  type DictationState,
} from './dictation-controller'
import type { Transcribe } from './dictation-session'
import { transcribeAudio } from './speech/client'

export interface VoiceDictation
  extends DictationState,
    Pick<DictationController, 'toggle' | 'hold' | 'release' | 'cancel' | 'cancelRecording'> {
  /** The selected model is installed. */
  ready: boolean
}

function transcriberOf(status: VoiceStatus | null): Transcribe | null {
  // A selected id that the catalog lacks leaves the model undefined, and the result is null.
  const model = status?.catalog.find(({ id }) => id === status.selectedModel)
  const installed = status?.installed.find(({ id }) => id === model?.id)
  if (!status || !model || !installed) return null
  // Only one precision of a model is on disk, whatever the settings remember.
  const precision = isVoicePrecision(installed.precision)
    ? installed.precision
    : status.selectedPrecision
  return (audio) => transcribeAudio(audio, model, precision)
}

export function useVoiceDictation(handlers: DictationHandlers): VoiceDictation {
  const [state, setState] = useState<DictationState>({ phase: 'idle', error: null })
  // transcriberOf builds a new function on each call, so the selector reduces it to a boolean,
  // which stays equal between store changes.
  const ready = useAppStore(({ voiceStatus }) => transcriberOf(voiceStatus) !== null)
  const latestHandlers = useRef(handlers)
  latestHandlers.current = handlers
  // The initializer runs once per mount. The methods are taken off their object here, so they have
  // to work without it.
  const [{ toggle, hold, release, cancel, cancelRecording }] = useState(
    () =>
      new DictationController({
        createRecorder: () => new VoiceRecorder(),
        transcriber: () => transcriberOf(useAppStore.getState().voiceStatus),
        handlers: () => latestHandlers.current,
        onChange: setState,
      }),
  )

  useEffect(() => {
    const { loadVoiceStatus } = useAppStore.getState()
    void loadVoiceStatus()
    return useAppStore.subscribe((now, before) => {
      if (now.currentView !== before.currentView) void loadVoiceStatus()
    })
  }, [])
  // Returned as the cleanup, so leaving the component calls cancel.
  useEffect(() => cancel, [cancel])

  return { ...state, ready, toggle, hold, release, cancel, cancelRecording }
}
