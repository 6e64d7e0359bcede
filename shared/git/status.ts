export interface PorcelainEntry {
  /** The column of the index, and below it that of the working tree. */
  index: string
  worktree: string
  /** Inside the repository; for a rename or copy the new one. */
  path: string
  originalPath: string | null
}

export interface ChangedPaths {
  tracked: string[]
  untracked: string[]
}

const UNTRACKED_PORCELAIN_PREFIX = '??'
const IGNORED_PORCELAIN_PREFIX = '!!'
const PORCELAIN_PAIRED_CODES = ['R', 'C']
const PORCELAIN_PATH_OFFSET = 3

/** Of `git status --porcelain=v1 -z`. */
export function parsePorcelainZEntries(output: string): PorcelainEntry[] {
  const entries: PorcelainEntry[] = []
  const fields = output.split('\0').values()
  for (const field of fields) {
    if (field.length <= PORCELAIN_PATH_OFFSET) continue
    const index = field[0]!
    const worktree = field[1]!
    const isPaired =
      PORCELAIN_PAIRED_CODES.includes(index) || PORCELAIN_PAIRED_CODES.includes(worktree)
    entries.push({
      index,
      worktree,
      path: field.slice(PORCELAIN_PATH_OFFSET),
      originalPath: (isPaired && fields.next().value) || null,
    })
  }
  return entries
}

export const parsePorcelainZ = (output: string): ChangedPaths =>
  groupChangedPaths(parsePorcelainZEntries(output))

export function groupChangedPaths(entries: readonly PorcelainEntry[]): ChangedPaths {
  const changed: ChangedPaths = { tracked: [], untracked: [] }
  for (const { index, worktree, path, originalPath } of entries) {
    const code = index + worktree
    if (code === IGNORED_PORCELAIN_PREFIX) continue
    if (code === UNTRACKED_PORCELAIN_PREFIX) changed.untracked.push(path)
    else changed.tracked.push(path, ...(originalPath === null ? [] : [originalPath]))
  }
  return changed
}

const porcelainRows = (status: string) => status.split(/\r?\n/).filter((row) => row.trim())

export const countPorcelainFiles = (status: string): number => porcelainRows(status).length

export const countTrackedPorcelainFiles = (status: string): number =>
  porcelainRows(status).filter((row) => !row.startsWith(UNTRACKED_PORCELAIN_PREFIX)).length
