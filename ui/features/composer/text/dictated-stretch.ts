/** Where a dictation stands in the field. */
export interface DictatedStretch {
  /** The field's text when it was last looked at. */
  value: string
  /** Where the next words go. */
  end: number
  /** How much of the transcript has been written. */
  written: number
}

/**
 * Moves the stretch with what the user did to the text. What is typed right behind dictated words
 * stays behind them; where there are none yet, or no more, they follow the typing.
 */
export function followEdit(
  stretch: DictatedStretch,
  value: string,
  caret: number,
): DictatedStretch {
  const { value: before, end, written } = stretch
  if (value === before) return stretch
  const shorter = Math.min(before.length, value.length)
  // An edit ends at the caret, which tells where in a run of equal letters it took place.
  const maxTail = Math.min(shorter, value.length - caret)
  let tail = 0
  while (tail < maxTail && before.at(-1 - tail) === value.at(-1 - tail)) tail++
  let head = 0
  while (head < shorter - tail && before[head] === value[head]) head++

  const isBehind = head > end || (head === end && written > 0 && end > 0)
  if (isBehind) return { ...stretch, value }
  return { ...stretch, value, end: value.length - Math.min(tail, before.length - end) }
}

/** What a longer transcript adds. Earlier words are left alone: the user may have corrected them. */
export function newWords({ value, end, written }: DictatedStretch, transcript: string): string {
  const words = transcript.slice(written).trimStart()
  const isWithin = written === 0 && /\S/.test(value.slice(end))
  return words && !isWithin && needsSpace(value.slice(0, end), words) ? ` ${words}` : words
}

/** Also a quote opens when it follows one of these. */
const OPENING = /(^|[\s\p{Ps}])["'`\p{Pi}\p{Pf}]{0,3}$/u

const UNSPACED = '[\\p{scx=Han}\\p{scx=Hira}\\p{scx=Kana}]'
const AFTER_UNSPACED = new RegExp(`${UNSPACED}\\p{P}{0,3}$`, 'u')
const UNSPACED_FIRST = new RegExp(`^\\p{P}{0,3}${UNSPACED}`, 'u')

/** Chinese and Japanese are written without spaces. */
const needsSpace = (before: string, words: string): boolean =>
  !OPENING.test(before) && !(AFTER_UNSPACED.test(before) && UNSPACED_FIRST.test(words))
