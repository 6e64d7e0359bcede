/*
 * Drives a `DictationController` through whole dictations with a fake microphone, a fake model and
 * a fake clock. `sound` appends chunks to a real `Recording` and moves the clock along with them,
 * so ticks fall at known places in the sound. Requests stay open until `answer` settles the newest
 * one, which lets a test speak, stop or cancel while the model is still at work.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Recording } from './audio/recording'
import { DictationController, type DictationState } from './dictation-controller'

const CHUNK_MS = 2

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A microphone to speak into, and a model that answers when the test lets it. */
function setUp() {
  const microphone = { isOpen: false, open: () => {}, refuse: (_: Error) => {} }
  const requests: { ms: number; resolve(text: string): void; reject(error: Error): void }[] = []
  const texts: string[] = []
  const state: DictationState = { phase: 'idle', error: null }
  const recording = new Recording(16_000)
  const dictation = new DictationController({
    createRecorder: () => ({
      start: () =>
        new Promise((resolve, reject) => {
          microphone.refuse = reject
          microphone.open = () => {
            microphone.isOpen = true
            resolve(recording)
          }
        }),
      release() {
        microphone.isOpen = false
      },
    }),
    // At 16 samples a millisecond, 20,000 samples are noted as 1250 ms.
    transcriber: () => (audio) =>
      new Promise((resolve, reject) => requests.push({ ms: audio.length / 16, resolve, reject })),
    handlers: () => ({
      onStart() {},
      onInterim: (text) => texts.push(`${text}…`),
      onFinal: (text) => texts.push(`${text}.`),
    }),
    onChange: (next) => Object.assign(state, next),
  })
  const settle = () => vi.advanceTimersByTimeAsync(0)
  async function sound(level: number, ms: number) {
    for (let time = 0; time < ms; time += CHUNK_MS) {
      // The chunk goes in before the clock moves, so the tick at 250 ms finds all 250 ms recorded.
      // With the microphone closed only time passes.
      if (microphone.isOpen) recording.append(new Float32Array(16 * CHUNK_MS).fill(level))
      vi.advanceTimersByTime(CHUNK_MS)
    }
    await settle()
  }
  return {
    dictation,
    microphone,
    requests,
    texts,
    state,
    settle,
    speak: (ms: number) => sound(0.1, ms),
    rest: (ms: number) => sound(0, ms),
    async begin(how: 'toggle' | 'hold' = 'toggle') {
      dictation[how]()
      microphone.open()
      await settle()
    },
    async answer(outcome: string | Error) {
      if (outcome instanceof Error) requests.at(-1)!.reject(outcome)
      else requests.at(-1)!.resolve(outcome)
      await settle()
    },
  }
}

// The first voice ends at 400 ms and is last noticed by the tick at 500. The tick at 1250 finds
// 750 ms of silence, over the 600 that make a pause, and sends 1250 ms of sound.
test('each pause adds its words, and a long silence ends the dictation without more work', async () => {
  const { begin, speak, rest, answer, requests, texts, state } = setUp()
  await begin()
  await speak(400)
  await rest(850)
  await speak(400)
  await answer(' one ')
  await rest(850)
  await answer('two')
  // The second voice was last noticed at 1750 ms. After this rest, at 9500, the silence is 7750
  // ms, and the tick at 9750 reaches the 8000 that end the dictation.
  await rest(7000)
  expect(state.phase).toBe('recording')
  await rest(500)
  expect(texts).toEqual(['one…', 'one two…', 'one two.'])
  expect(requests.map(({ ms }) => ms)).toEqual([1250, 1250])
  expect(state).toEqual({ phase: 'idle', error: null })
})

test.each([
  ['between two ticks', 300],
  ['after the last tick', 100],
])('Stop closes the microphone at once, and a short word %s is not lost', async (_, restMs) => {
  const { dictation, microphone, begin, speak, rest, answer, texts, state } = setUp()
  await begin()
  await speak(400)
  await rest(850)
  // In the first row the tick at 1500 ms hears this word. In the second, Stop comes at 1390, and
  // only `finish` listens in time.
  await speak(40)
  await rest(restMs)
  dictation.toggle()
  expect([microphone.isOpen, state.phase]).toEqual([false, 'transcribing'])
  await answer('go')
  await answer('on')
  expect(texts.at(-1)).toBe('go on.')
})

test('sound that reaches the page late is no pause', async () => {
  const { begin, speak, requests } = setUp()
  await begin()
  await speak(500)
  // The clock runs on without chunks. Silence is measured in recorded sound, so it stays at 0 ms.
  vi.advanceTimersByTime(2000)
  expect(requests).toEqual([])
})

test('what a failed pass missed is heard at the end', async () => {
  const { dictation, begin, speak, rest, answer, settle, requests, texts, state } = setUp()
  await begin()
  await speak(400)
  await rest(850)
  await answer(new Error('no memory'))
  await speak(400)
  await rest(1350)
  dictation.toggle()
  await settle()
  await answer('all')
  // After a failure no further pass runs, and the end sends all sound from frame 0: 1250 + 400 +
  // 1350 = 3000 ms.
  expect(requests.map(({ ms }) => ms)).toEqual([1250, 3000])
  expect(texts).toEqual(['all.'])
  expect(state).toEqual({ phase: 'idle', error: 'no memory' })
})

test.each([
  ['silence from the start', 'toggle', 0],
  ['a key that stays down', 'hold', 500],
] as const)('%s ends only after a minute', async (_, how, speechMs) => {
  const { begin, speak, rest, answer, texts, state } = setUp()
  await begin(how)
  await speak(speechMs)
  // Before any voice the silence counts as 0, and a held key keeps silence from ending the
  // dictation, so only the limit of 60,000 ms is left.
  await rest(59_900 - speechMs)
  expect(state.phase).toBe('recording')
  await rest(100)
  await answer('word')
  expect(texts.at(-1)).toBe('word.')
})

test.each(['release', 'cancel'] as const)(
  'a %s before the microphone is open holds',
  async (end) => {
    const { dictation, microphone, settle, state } = setUp()
    dictation.hold()
    // The phase is still idle here. A release takes effect once the microphone opens, while a
    // cancel keeps the recording from starting.
    dictation[end]()
    microphone.open()
    await settle()
    expect([microphone.isOpen, state.phase]).toEqual([false, 'idle'])
  },
)

test('a cancelled dictation tells nothing more, and leaves the next one alone', async () => {
  const { dictation, microphone, begin, speak, rest, answer, requests, texts, state } = setUp()
  await begin()
  await speak(400)
  await rest(850)
  await speak(400)
  dictation.toggle()
  dictation.cancel()
  await begin()
  await answer('stale')
  // This dictation began with a toggle, so no key is held and the release does nothing.
  dictation.release()
  expect([texts, requests.length]).toEqual([[], 1])
  expect([microphone.isOpen, state.phase]).toEqual([true, 'recording'])
})

test('a refused microphone is told until the next start', async () => {
  const { dictation, microphone, begin, settle, state } = setUp()
  dictation.hold()
  microphone.refuse(new Error('Permission denied'))
  await settle()
  expect(state).toEqual({ phase: 'idle', error: 'Permission denied' })
  await begin()
  expect(state).toEqual({ phase: 'recording', error: null })
})
