import { toText } from '../../../shared/values'
import { isString } from '../../base/arguments'

/** Trimmed; nothing for what is no text. */
export const trimmed = (value: unknown): string => (isString(value) ? value.trim() : '')

/** The texts of a list, trimmed, without blanks and repeats. */
export function textsOf(value: unknown): { texts: string[]; hasOthers: boolean } {
  const entries: unknown[] = Array.isArray(value) ? value : []
  const texts = [...new Set(entries.filter(isString).map((text) => text.trim()))].filter(Boolean)
  return { texts, hasOthers: !entries.every(isString) }
}

/** One of the known values; absent is no fault. */
export function choiceOf<Known extends string, Default>(
  value: unknown,
  known: readonly Known[],
  fallback: Default,
): { value: Known | Default; unknown: string | null } {
  const found = known.find((one) => one === value)
  const isFault = found === undefined && value !== undefined && value !== null
  return { value: found ?? fallback, unknown: isFault ? toText(value) : null }
}
