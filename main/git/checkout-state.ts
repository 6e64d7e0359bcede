import { t } from '../../shared/i18n'
import { listRows, listUnstaged, nameOf } from './changed-paths'
import { isFolder } from './commit-selection'

export interface CheckoutState {
  /** Null when HEAD is detached. */
  branch: string | null
  /** Empty on a branch without commits. */
  head: string
  /** The branch has an upstream, and that is known here. */
  hasUpstream: boolean
  ahead: number
  behind: number
  dirtyFiles: number
  /** Without new files, and without what only the submodules below can commit. */
  dirtyTrackedFiles: number
  /** Submodules on the right commit but with changes inside: there is nothing to commit of them here. */
  dirtySubmodules: string[]
  /** Worktrees and clones that git doesn't know here: each counts as one new file. */
  innerRepositories: string[]
  /** Unmerged, also where no merge is under way, as after a `git stash pop`. */
  conflictedFiles: string[]
  /** They merely got other line endings, and count as unchanged. */
  rewrittenFiles: string[]
}

const ARGS = [
  'status',
  '--porcelain=v2',
  '-z',
  '--branch',
  '--ahead-behind',
  '--untracked-files=all',
]
/** Blanks before the path in the row of a changed file. */
const FIELDS_BEFORE_PATH = 8
const FIELDS_BEFORE_UNMERGED_PATH = 10
const DIRTY_INSIDE_ONLY = /^1 \.. S\./
const WRITTEN_ONLY = /^1 \.M N/
const MAX_LOOKED_AT_TWICE = 200

const pathOf = (row: string, fields = FIELDS_BEFORE_PATH) =>
  nameOf(row.split(' ').slice(fields).join(' '))

function parseCheckoutState(rows: string[]) {
  const headers = new Map<string, string>()
  const dirtySubmodules: string[] = []
  const innerRepositories: string[] = []
  const conflictedFiles: string[] = []
  const written: string[] = []
  let tracked = 0
  let untracked = 0
  const fields = rows.values()
  for (const field of fields) {
    const kind = field[0]
    if (kind === '#') {
      const [, name = '', value = ''] = /^# (\S+) (.*)$/s.exec(field) ?? []
      headers.set(name, value)
    } else if (kind === '?') {
      untracked++
      if (isFolder(field)) innerRepositories.push(nameOf(field.slice('? '.length, -1)))
    } else if (kind === '1' || kind === '2' || kind === 'u') {
      // The old name of a moved file stands in a field of its own.
      if (kind === '2') fields.next()
      if (kind === 'u') conflictedFiles.push(pathOf(field, FIELDS_BEFORE_UNMERGED_PATH))
      if (DIRTY_INSIDE_ONLY.test(field)) {
        dirtySubmodules.push(pathOf(field))
      } else tracked++
      if (WRITTEN_ONLY.test(field)) written.push(pathOf(field))
    }
  }
  const head = headers.get('branch.oid') ?? ''
  const branch = nameOf(headers.get('branch.head') ?? '')
  const counts = headers.get('branch.ab')
  const [ahead = 0, behind = 0] = counts?.split(' ').map((count) => Math.abs(Number(count))) ?? []
  const state = {
    branch: branch === '(detached)' ? null : branch,
    head: head === '(initial)' ? '' : head,
    hasUpstream: counts !== undefined,
    ahead,
    behind,
    dirtyFiles: tracked + untracked + dirtySubmodules.length,
    dirtyTrackedFiles: tracked,
    dirtySubmodules,
    innerRepositories,
    conflictedFiles,
  }
  return { state, written }
}

/**
 * Git's status also names files that merely got other line endings, which it evens out: nothing of
 * them is to commit. Whatever changes very many files is worth no second look.
 */
async function findRewrittenFiles(cwd: string, written: string[]): Promise<string[]> {
  if (written.length === 0 || written.length > MAX_LOOKED_AT_TWICE) return []
  // It fails where a filter for some file is missing. Then all of them count.
  const differing = new Set(await listUnstaged(cwd).catch(() => written))
  return written.filter((path) => !differing.has(path))
}

/** All that one look at the checkout tells. */
export async function readCheckoutState(cwd: string): Promise<CheckoutState> {
  const { state, written } = parseCheckoutState(await listRows(ARGS, cwd))
  const rewrittenFiles = await findRewrittenFiles(cwd, written)
  return {
    ...state,
    dirtyFiles: state.dirtyFiles - rewrittenFiles.length,
    dirtyTrackedFiles: state.dirtyTrackedFiles - rewrittenFiles.length,
    rewrittenFiles,
  }
}

/** An agent may switch branches between the user's look and the action. */
export function assertSeenBranch({ branch }: Pick<CheckoutState, 'branch'>, seen?: string): void {
  if (seen !== undefined && branch !== seen) {
    throw new Error(t('errors.git.branchChanged', { branch: seen }))
  }
}
