/*
 * Converts between 16-bit WAV files and arrays of samples, where full scale is 1, and generates
 * repeatable noise for the speech tests.
 */
import { readFileSync } from 'node:fs'
import { speechFile } from './hub'

const RATE = 16_000
const HEADER_BYTES = 44
const FULL_SCALE = 2 ** 15

export const samplesOf = (name: string): number[] => {
  const wav = readFileSync(speechFile(name)).subarray(HEADER_BYTES)
  return Array.from({ length: wav.length / 2 }, (_, at) => wav.readInt16LE(2 * at) / FULL_SCALE)
}

/** A room's sound, the same each time. */
export const noise = (seconds: number, loudness: number): number[] => {
  let seed = 1
  return Array.from({ length: Math.round(seconds * RATE) }, () => {
    seed = (seed * 48_271) % 2_147_483_647
    // Even noise between -1 and 1 has an RMS of 1/√3, so the factor makes `loudness` the RMS;
    // peaks reach about 1.73 times that.
    return loudness * Math.sqrt(3) * ((2 * seed) / 2_147_483_647 - 1)
  })
}

/** The samples as a file. */
export function wavOf(samples: number[]): Buffer {
  const wav = Buffer.alloc(HEADER_BYTES + 2 * samples.length)
  readFileSync(speechFile('sentence.wav')).copy(wav, 0, 0, HEADER_BYTES)
  // The borrowed header needs its two lengths replaced: 100 samples make 244 bytes, so 236 here
  // and 200 below.
  wav.writeUInt32LE(wav.length - 8, 4)
  wav.writeUInt32LE(wav.length - HEADER_BYTES, HEADER_BYTES - 4)
  for (const [at, sample] of samples.entries()) {
    wav.writeInt16LE(Math.round(sample * (FULL_SCALE - 1)), HEADER_BYTES + 2 * at)
  }
  return wav
}
