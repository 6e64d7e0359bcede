import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../../../shared/values'

/** A member of a map, or without a key an item of a list. */
export interface Entry {
  key?: string
  value: unknown
}

/** Every single value within, with the name that it stands under. */
function leavesOf(value: unknown, name = ''): string[] {
  if (Array.isArray(value)) return value.flatMap((item) => leavesOf(item, name))
  if (!isRecord(value)) return [`${name}=${value}`]
  return Object.entries(value).flatMap(([key, member]) => leavesOf(member, `${name}.${key}`))
}

/** Zero for two that have nothing to do with each other: one value may be the same by chance. */
function likeness(old: Entry, next: Entry): number {
  const leaves = leavesOf(old.value)
  const others = new Set(leavesOf(next.value))
  const shared = leaves.filter((leaf) => others.has(leaf)).length
  if (old.key === next.key) return shared + 0.5
  return isRecord(old.value) && (shared > 1 || leaves.length <= 2) ? shared : 0
}

/** Which old entry each new one was made from, also when it was renamed or has moved up. */
export function pairEntries<Old extends Entry>(olds: Old[], nexts: Entry[]): Map<Entry, Old> {
  const origins = new Map<Entry, Old>()
  const free = new Set(olds)
  const pair = (next: Entry, old: Old) => {
    if (!origins.has(next) && free.delete(old)) origins.set(next, old)
  }
  for (const next of nexts) {
    const same = [...free].find(
      ({ key, value }) => key === next.key && isDeepStrictEqual(value, next.value),
    )
    if (same) pair(next, same)
  }
  const candidates = nexts
    .filter((next) => !origins.has(next))
    .flatMap((next) => [...free].map((old) => ({ next, old, score: likeness(old, next) })))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
  for (const { next, old } of candidates) pair(next, old)
  return origins
}
