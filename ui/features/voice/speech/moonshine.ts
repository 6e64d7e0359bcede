import type { AutomaticSpeechRecognitionPipeline } from '@huggingface/transformers'
import { findOnsets } from '../audio/onsets'
import { TARGET_SAMPLE_RATE } from '../audio/samples'
import type { Engine } from './protocol'

/** More than anybody says. The limit ends a model that repeats itself. */
const TOKENS_A_SECOND = 6
/** Noise alone has many onsets, and each attempt takes time. */
const MAX_ATTEMPTS = 6

/** Moonshine writes nothing unless the sound begins with a voice. A breath may come before it. */
export const hearMoonshine =
  (recognizer: AutomaticSpeechRecognitionPipeline): Engine =>
  async (audio) => {
    for (const onset of findOnsets(audio).slice(0, MAX_ATTEMPTS)) {
      const voice = audio.subarray(onset)
      // The library rounds down, which leaves a short word no token at all.
      const seconds = Math.ceil(voice.length / TARGET_SAMPLE_RATE)
      const { text } = await recognizer(voice, { max_new_tokens: seconds * TOKENS_A_SECOND })
      if (text.trim()) return text
    }
    return ''
  }
