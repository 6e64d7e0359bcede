// The agents' extension writes these files. A field of the wrong kind counts as absent.

import { cutText } from '../../shared/text/cut-text'
import { isRecord } from '../../shared/values'

export type Fields = Record<string, unknown>

export const stringValue = (value: unknown): string | undefined =>
  typeof value === 'string' && value ? value : undefined

export const numberValue = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

export const flagValue = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined

export const listValue = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export function boundedString(value: unknown, max = 500): string | undefined {
  const text = stringValue(value)
  return text && cutText(text, max)
}

/** Nobody means a longer name, and one of megabytes would hold the page that draws it. */
export const nameValue = (value: unknown): string | undefined => boundedString(value, 1000)

/** A text as it is, anything else as indented JSON. */
export function jsonText(value: unknown, max: number): string | undefined {
  if (value === undefined) return undefined
  if (typeof value === 'string') return cutText(value, max)
  try {
    return cutText(JSON.stringify(beginningOf(value, max), null, 2), max)
  } catch {
    return '[unserializable value]'
  }
}

/**
 * Enough of a value to fill so many characters. Written out whole, a small file that is nested
 * deeply can grow to gigabytes of indentation.
 */
function beginningOf(whole: unknown, length: number): unknown {
  let left = length
  function take(value: unknown, depth: number): unknown {
    left -= 1 + 2 * depth
    if (!Array.isArray(value) && !isRecord(value)) return value
    const taken: [string | number, unknown][] = []
    for (const key of Array.isArray(value) ? value.keys() : Object.keys(value)) {
      if (left < 0) break
      taken.push([key, take((value as Fields)[key], depth + 1)])
    }
    return Array.isArray(value) ? taken.map(([, item]) => item) : Object.fromEntries(taken)
  }
  return take(whole, 0)
}
