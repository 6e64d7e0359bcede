import { messageOf } from '../../../shared/values'
import type { VoiceRecorder } from './audio/recorder'
import { DictationSession, type Transcribe } from './dictation-session'

const TICK_MS = 250
const MAX_RECORDING_MS = 60_000

export type DictationPhase = 'idle' | 'recording' | 'transcribing'

export interface DictationState {
  phase: DictationPhase
  /** Why the last dictation failed, until the next one starts. */
  error: string | null
}

/** Each text is all that was said so far, and begins with the one before. */
export interface DictationHandlers {
  onStart(): void
  onInterim(text: string): void
  onFinal(text: string): void
}

type Recorder = Pick<VoiceRecorder, 'start' | 'release'>

export interface DictationDeps {
  createRecorder(): Recorder
  /** For the model in use when a dictation starts; null while there is none. */
  transcriber(): Transcribe | null
  handlers(): DictationHandlers
  onChange(state: DictationState): void
}

/** When the microphone is open, and for whom: one dictation at a time. */
export class DictationController {
  private state: DictationState = { phase: 'idle', error: null }
  /** While the microphone opens, which may take as long as the system's question to the user. */
  private starting: { isCancelled: boolean } | null = null
  private isHeld = false
  private session: DictationSession | null = null
  private recorder: Recorder | null = null
  private ticks: ReturnType<typeof setInterval> | undefined

  constructor(private readonly deps: DictationDeps) {}

  readonly toggle = (): void => {
    if (this.state.phase === 'recording') void this.finish()
    else void this.start(false)
  }

  readonly hold = (): void => void this.start(true)

  readonly release = (): void => {
    if (!this.isHeld) return
    this.isHeld = false
    void this.finish()
  }

  /** Whatever is still to come of this dictation is dropped. */
  readonly cancel = (): void => {
    if (this.starting) this.starting.isCancelled = true
    this.session?.discard()
    this.session = null
    this.stopRecording()
    this.change({ phase: 'idle' })
  }

  /** What has been said is still put into words. */
  readonly cancelRecording = (): void => {
    if (this.state.phase !== 'transcribing') this.cancel()
  }

  private async start(isHeld: boolean): Promise<void> {
    const transcribe = this.deps.transcriber()
    if (!transcribe || this.starting || this.state.phase !== 'idle') return
    const starting = { isCancelled: false }
    this.starting = starting
    this.isHeld = isHeld
    this.change({ error: null })
    const recorder = this.deps.createRecorder()
    try {
      const recording = await recorder.start()
      if (starting.isCancelled) return recorder.release()
      const session = new DictationSession(recording, transcribe, {
        onText: (text) => this.deps.handlers().onInterim(text),
        onFailure: (error) => this.change({ error: messageOf(error) }),
      })
      this.record(recorder, session)
      if (isHeld && !this.isHeld) void this.finish()
    } catch (error) {
      this.stopRecording()
      this.change({ phase: 'idle', error: messageOf(error) })
    } finally {
      this.starting = null
    }
  }

  private record(recorder: Recorder, session: DictationSession): void {
    this.recorder = recorder
    this.session = session
    this.deps.handlers().onStart()
    this.change({ phase: 'recording' })
    const deadline = performance.now() + MAX_RECORDING_MS
    this.ticks = setInterval(() => {
      session.tick()
      const isOver = !this.isHeld && session.hasFallenSilent()
      if (isOver || performance.now() >= deadline) void this.finish()
    }, TICK_MS)
  }

  private async finish(): Promise<void> {
    const { session } = this
    if (!session || this.state.phase !== 'recording') return
    this.stopRecording()
    this.change({ phase: 'transcribing' })
    try {
      const text = await session.finish()
      if (this.session === session) this.deps.handlers().onFinal(text)
    } catch (error) {
      if (this.session === session) this.change({ error: messageOf(error) })
    }
    if (this.session !== session) return
    this.session = null
    this.change({ phase: 'idle' })
  }

  private stopRecording(): void {
    clearInterval(this.ticks)
    this.recorder?.release()
    this.recorder = null
    this.isHeld = false
  }

  private change(part: Partial<DictationState>): void {
    const next = { ...this.state, ...part }
    if (next.phase === this.state.phase && next.error === this.state.error) return
    this.state = next
    this.deps.onChange(next)
  }
}
