/*
 * Runs `findOnsets` over joined stretches of noise and compares the places it answers, turned from
 * samples into seconds.
 */
import { expect, test } from 'vitest'
import { noise } from '../../../../test/speech/sound'
import { findOnsets } from './onsets'

const room = (seconds: number) => noise(seconds, 0.001)
const voice = (loudness: number) => noise(1, loudness)
/**
 * Its 30 ms touch two frames of 20 ms, fewer than the five a voice must hold.
 */
const click = noise(0.03, 0.5)

// An onset lies 0.15 s before the voice, but not below 0: after two seconds of room, 2 - 0.15 =
// 1.85.
test.each([
  ['a voice after a silence', [room(2), voice(0.05), room(1)], [1.85]],
  ['one that begins at once', [voice(0.05), room(1)], [0]],
  ['a click before it', [room(1), click, room(0.97), voice(0.05)], [1.85]],
  ['a breath before it', [room(1), noise(0.5, 0.02), room(0.5), voice(0.05)], [0.85, 1.85]],
  ['a loud cough after it', [room(1), voice(0.03), room(1), noise(0.3, 0.8)], [0.85, 2.85]],
  ['a voice too low to count as speech', [room(1), voice(0.004), room(1)], [0.85]],
  ['digital silence', [new Array(16_000).fill(0)], [0]],
  ['less than the shortest sound', [room(0.09)], [0]],
])('%s', (_, sounds, onsets) => {
  const found = findOnsets(Float32Array.from(sounds.flat()))
  expect(found.map((onset) => onset / 16_000)).toEqual(onsets)
})
