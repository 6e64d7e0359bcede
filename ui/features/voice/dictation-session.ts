import type { Recording } from './audio/recording'
import { joinTranscript } from './transcript'

const PAUSE_MS = 600
const SILENCE_LEVEL = 0.008
const SILENCE_HOLD_MS = 8000

export type Transcribe = (audio: Float32Array) => Promise<string>

interface PassListener {
  onText(fixedText: string): void
  onFailure(error: unknown): void
}

/**
 * Turns one recording into text, a stretch at each pause. Its times are the recording's own: sound
 * that reaches a busy page late is no pause.
 */
export class DictationSession {
  /** Null until speech is heard. */
  private lastVoiceAt: number | null = null
  /** Whether the sound after `fixedFrame` holds speech. */
  private segmentHasSpeech = false
  /** What was said up to `fixedFrame`. */
  private fixedText = ''
  private fixedFrame = 0
  private pass: Promise<void> | null = null
  private passFailed = false
  private discarded = false

  constructor(
    private readonly recording: Recording,
    private readonly transcribe: Transcribe,
    private readonly listener: PassListener,
  ) {}

  /** Takes in what was recorded since the last tick. */
  tick(): void {
    this.listen()
    const isPaused = this.segmentHasSpeech && this.silenceMs() >= PAUSE_MS
    if (!isPaused || this.pass || this.passFailed) return
    this.pass = this.runPass().finally(() => {
      this.pass = null
    })
  }

  hasFallenSilent(): boolean {
    return this.silenceMs() >= SILENCE_HOLD_MS
  }

  /** The whole text, once the recording has ended. */
  async finish(): Promise<string> {
    this.listen()
    await this.pass
    // A voice too low to count as speech is still worth a try.
    const allSpeechFixed = this.lastVoiceAt !== null && !this.segmentHasSpeech
    if (allSpeechFixed || this.discarded) return this.fixedText
    const rest = this.recording.getPcm16k(this.fixedFrame)
    return joinTranscript(this.fixedText, rest.length > 0 ? await this.transcribe(rest) : '')
  }

  /** Nobody wants the text any more. */
  discard(): void {
    this.discarded = true
  }

  private listen(): void {
    if (this.recording.takeLevel() < SILENCE_LEVEL) return
    this.lastVoiceAt = this.recording.elapsedMs()
    this.segmentHasSpeech = true
  }

  private silenceMs(): number {
    return this.lastVoiceAt === null ? 0 : this.recording.elapsedMs() - this.lastVoiceAt
  }

  private async runPass(): Promise<void> {
    const { lastVoiceAt } = this
    const end = this.recording.frameCount()
    try {
      const text = await this.transcribe(this.recording.getPcm16k(this.fixedFrame, end))
      this.fixedText = joinTranscript(this.fixedText, text)
      this.fixedFrame = end
      this.segmentHasSpeech = this.lastVoiceAt !== lastVoiceAt
      if (!this.discarded) this.listener.onText(this.fixedText)
    } catch (error) {
      // Its sound is left for the end.
      this.passFailed = true
      if (!this.discarded) this.listener.onFailure(error)
    }
  }
}
