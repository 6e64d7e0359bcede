import { mergeChunks, resampleLinear, rms, TARGET_SAMPLE_RATE } from './samples'

/** Loudness is judged over this many chunks, about 85 ms: a click alone is no speech. */
const LEVEL_CHUNKS = 32
const LEVEL_STEP = 4

/** The sound of one dictation. Positions in it are counts of frames at the microphone's rate. */
export class Recording {
  private readonly chunks: Float32Array[] = []
  private frames = 0
  private loudest = 0

  constructor(private readonly sampleRate: number) {}

  append(chunk: Float32Array): void {
    this.chunks.push(chunk)
    this.frames += chunk.length
    if (this.chunks.length % LEVEL_STEP !== 0) return
    this.loudest = Math.max(this.loudest, rms(mergeChunks(this.chunks.slice(-LEVEL_CHUNKS))))
  }

  /** The loudest moment since the last call, so that no short word falls between two. */
  takeLevel(): number {
    const { loudest } = this
    this.loudest = 0
    return loudest
  }

  frameCount(): number {
    return this.frames
  }

  elapsedMs(): number {
    return (1000 * this.frames) / this.sampleRate
  }

  getPcm16k(from = 0, to = this.frames): Float32Array {
    const frames = mergeChunks(this.chunks).slice(from, to)
    return resampleLinear(frames, this.sampleRate, TARGET_SAMPLE_RATE)
  }
}
