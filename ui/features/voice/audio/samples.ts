/** The rate of all sound that the speech models hear. */
export const TARGET_SAMPLE_RATE = 16_000

/** The loudness of some samples. */
export function rms(frame: Float32Array): number {
  let sum = 0
  for (const sample of frame) sum += sample * sample
  return frame.length === 0 ? 0 : Math.sqrt(sum / frame.length)
}

export function mergeChunks(chunks: Float32Array[]): Float32Array {
  const merged = new Float32Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let position = 0
  for (const chunk of chunks) {
    merged.set(chunk, position)
    position += chunk.length
  }
  return merged
}

export function resampleLinear(
  input: Float32Array,
  inputRate: number,
  targetRate: number,
): Float32Array {
  if (inputRate === targetRate) return input
  const ratio = inputRate / targetRate
  return new Float32Array(Math.round(input.length / ratio)).map((_, index) => {
    const position = index * ratio
    const left = Math.floor(position)
    const right = Math.min(left + 1, input.length - 1)
    const fraction = position - left
    return input[left]! * (1 - fraction) + input[right]! * fraction
  })
}

/** Longer than the silence within a word, shorter than a breath. */
const GAP_SAMPLES = TARGET_SAMPLE_RATE / 5
const GAP_STEP = GAP_SAMPLES / 10
const GAP_SEARCH_SAMPLES = 10 * TARGET_SAMPLE_RATE

/** Pieces of at most `maxLength`, each cut where its last ten seconds are quietest. */
export function splitAtQuiet(audio: Float32Array, maxLength: number): Float32Array[] {
  if (audio.length <= maxLength) return [audio]
  let quietest = { level: Number.POSITIVE_INFINITY, middle: maxLength }
  const earliest = Math.max(0, maxLength - GAP_SEARCH_SAMPLES)
  for (let start = maxLength - GAP_SAMPLES; start >= earliest; start -= GAP_STEP) {
    const level = rms(audio.subarray(start, start + GAP_SAMPLES))
    if (level < quietest.level) quietest = { level, middle: start + GAP_SAMPLES / 2 }
  }
  const { middle } = quietest
  return [audio.subarray(0, middle), ...splitAtQuiet(audio.subarray(middle), maxLength)]
}
