import {
  DIFF_HEADER,
  decodeGitPathField,
  GIT_DIFF_NEW_SIDE,
  GIT_DIFF_OLD_SIDE,
  readQuotedGitPath,
} from './paths'

export interface GitDiffPaths {
  oldPath: string
  newPath: string
}

const NAME_SEPARATOR = ' '
const MOVE_HEADERS = [
  ['rename from ', 'rename to '],
  ['copy from ', 'copy to '],
] as const
const PATCH_BODY_STARTS = ['--- ', '+++ ', '@@', 'Binary files ', 'GIT binary patch']
const SYMLINK_MODE = '120000'
const SUBMODULE_MODE = '160000'

// Whatever the user's git settings say, a diff that we parse comes in one form.
const PARSED_DIFF_SETTINGS = [
  'core.quotePath=true',
  'diff.relative=false',
  'diff.suppressBlankEmpty=false',
]
const PARSED_DIFF_OPTIONS = [
  '--no-color',
  '--no-ext-diff',
  `--src-prefix=${GIT_DIFF_OLD_SIDE}`,
  `--dst-prefix=${GIT_DIFF_NEW_SIDE}`,
  '--submodule=short',
]

export function gitDiffArgs(...options: string[]): string[] {
  const settings = PARSED_DIFF_SETTINGS.flatMap((setting) => ['-c', setting])
  return [...settings, 'diff', ...PARSED_DIFF_OPTIONS, ...options]
}

function splitSides(names: string): [string, string] | null {
  if (names.startsWith('"')) {
    const old = readQuotedGitPath(names, 0)
    if (!old || names[old.end] !== NAME_SEPARATOR) return null
    const next = readQuotedGitPath(names, old.end + 1)
    return next?.end === names.length ? [old.path, next.path] : null
  }
  // Bare names may hold blanks, but both sides are equally long.
  const middle = (names.length - 1) / 2
  if (names[middle] !== NAME_SEPARATOR) return null
  return [names.slice(0, middle), names.slice(middle + 1)]
}

/** The one path that both sides of a diff header name. */
function sameSidePath(names: string): string | null {
  const [old, next] = splitSides(names) ?? ['', '']
  if (!old.startsWith(GIT_DIFF_OLD_SIDE) || !next.startsWith(GIT_DIFF_NEW_SIDE)) return null
  const path = old.slice(GIT_DIFF_OLD_SIDE.length)
  return path && path === next.slice(GIT_DIFF_NEW_SIDE.length) ? path : null
}

function* headerLines(patch: string): Generator<string> {
  for (let start = 0; start <= patch.length; ) {
    const end = patch.indexOf('\n', start)
    const line = patch.slice(start, end < 0 ? undefined : end)
    if (start > 0 && PATCH_BODY_STARTS.some((body) => line.startsWith(body))) return
    yield line
    if (end < 0) return
    start = end + 1
  }
}

export function gitDiffPaths(patch: string): GitDiffPaths | null {
  const [first = '', ...header] = headerLines(patch)
  if (!first.startsWith(DIFF_HEADER)) return null
  const field = (label: string) =>
    header.find((line) => line.startsWith(label))?.slice(label.length)
  for (const [fromLabel, toLabel] of MOVE_HEADERS) {
    const from = field(fromLabel)
    const to = field(toLabel)
    if (from === undefined && to === undefined) continue
    const oldPath = decodeGitPathField(from ?? '')
    const newPath = decodeGitPathField(to ?? '')
    return oldPath !== null && newPath !== null ? { oldPath, newPath } : null
  }
  const path = sameSidePath(first.slice(DIFF_HEADER.length))
  return path === null ? null : { oldPath: path, newPath: path }
}

/** One patch a file, each ending in exactly one line feed; combined diffs are left out. */
export function splitGitDiff(diff: string): string[] {
  return diff
    .split(/\n(?=diff --(?:git|cc|combined) )/)
    .filter((piece) => piece.startsWith(DIFF_HEADER))
    .map((piece) => {
      let end = piece.length
      while (piece[end - 1] === '\n') end--
      return `${piece.slice(0, end)}\n`
    })
}

// A line ends at a line feed only; the pattern's own line mode would also stop at a CR inside one.
const SPECIAL_MODE = `(?:${SYMLINK_MODE}|${SUBMODULE_MODE})(?=\\n|$)`
/** In the head of a patch: a discard would leave the file in conflict, and out of sight. */
export const UNMERGED_LINE = 'unmerged'
const UNDISCARDABLE_LINE = new RegExp(
  [
    `\\n${UNMERGED_LINE}\\n`,
    '\\nBinary files ',
    '\\nGIT binary patch(?=\\n|$)',
    `\\n[a-z][a-z ]* mode ${SPECIAL_MODE}`,
    `\\nindex [0-9a-f]+\\.\\.[0-9a-f]+ ${SPECIAL_MODE}`,
    // Of a submodule with changes inside alone, git names neither objects nor a mode.
    '^diff --git [^\\n]*\\n--- ',
  ].join('|'),
)

/** Whether applying the patch in reverse gives the old file back, byte for byte. */
export function canDiscardGitPatch(patch: string): boolean {
  return gitDiffPaths(patch) !== null && !patch.includes('\0') && !UNDISCARDABLE_LINE.test(patch)
}
