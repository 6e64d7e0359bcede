/*
 * Compares version texts in two ways and reads a package's version from disk. `isNewerVersion`
 * parses both texts, compares three numbers and falls back on the prerelease parts when these are
 * equal. `compareVersionsDesc` doesn't parse: it takes the digit groups of a folder name, as a
 * sort callback.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

interface ParsedVersion {
  core: [number, number, number]
  pre: string
}

/**
 * Text without leading digits, or a missing part, counts as 0, so `1.2` equals `1.2.0`.
 */
const leadingNumber = (text: string | undefined) => Number(/^\d+/.exec(text ?? '')?.[0] ?? 0)

function parseVersion(text: string): ParsedVersion {
  const version = text.replace(/^v/, '').trim()
  // Only the first hyphen splits: `1.0.0-alpha-2` has the prerelease `alpha-2`.
  const hyphen = version.indexOf('-')
  const core = (hyphen < 0 ? version : version.slice(0, hyphen)).split('.')
  return {
    core: [leadingNumber(core[0]), leadingNumber(core[1]), leadingNumber(core[2])],
    pre: hyphen < 0 ? '' : version.slice(hyphen + 1),
  }
}

const isNumeric = (text: string) => /^\d+$/.test(text)

function compareIdentifiers(a: string, b: string): number {
  if (a === b) return 0
  // As numbers 10 is above 9; as text it would be below.
  if (isNumeric(a) && isNumeric(b)) return Number(a) - Number(b)
  // A number ranks below a word, so `beta` is newer than `1`.
  if (isNumeric(a) !== isNumeric(b)) return isNumeric(a) ? -1 : 1
  return a < b ? -1 : 1
}

function comparePrerelease(a: string, b: string): number {
  const left = a.split('.')
  const right = b.split('.')
  for (let i = 0; i < Math.min(left.length, right.length); i++) {
    const order = compareIdentifiers(left[i]!, right[i]!)
    if (order !== 0) return order
  }
  // When all shared parts are equal the longer one is higher: `alpha` against `alpha.1` gives -1.
  return left.length - right.length
}

export function isNewerVersion(latest: string, current: string): boolean {
  const a = parseVersion(latest)
  const b = parseVersion(current)
  for (const i of [0, 1, 2] as const) {
    if (a.core[i] !== b.core[i]) return a.core[i] > b.core[i]
  }
  if (a.pre === b.pre) return false
  // A release is newer than its prereleases.
  if (!a.pre || !b.pre) return !a.pre
  return comparePrerelease(a.pre, b.pre) > 0
}

/** Sorts version-named folders newest first. */
export function compareVersionsDesc(a: string, b: string): number {
  const left = a.match(/\d+/g) ?? []
  const right = b.match(/\d+/g) ?? []
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    // Right minus left puts the higher number first: for `v9.0.0` and `v20.11.1` it is 11, so the
    // second leads.
    const order = Number(right[i] ?? 0) - Number(left[i] ?? 0)
    if (order !== 0) return order
  }
  return b.localeCompare(a)
}

/** Null where no package is installed. */
export function readPackageVersion(packageDir: string): string | null {
  try {
    // A missing file, broken JSON or a bare `null` throws here and ends as null.
    const { version } = JSON.parse(readFileSync(join(packageDir, 'package.json'), 'utf8'))
    return typeof version === 'string' && version ? version : null
  } catch {
    return null
  }
}
