import {
  canDiscardGitPatch,
  type GitDiffPaths,
  gitDiffPaths,
  splitGitDiff,
} from '../../../shared/git/diff'
import { DIFF_HEADER } from '../../../shared/git/paths'
import { indexLines, type LineIndex } from './diff-lines'

export interface DiffFile extends LineIndex {
  /** As it was cut: what a discard sends back must be the same to the last character. */
  patch: string
  /** Null when the names can't be read. */
  paths: GitDiffPaths | null
  label: string
  isNew: boolean
  isDeleted: boolean
  canDiscard: boolean
}

const firstLine = (text: string) => text.slice(0, text.indexOf('\n'))

/** One entry a file. Its lines are only counted; they are read when they are drawn. */
export function parseDiff(diffText: string): DiffFile[] {
  const files = splitGitDiff(diffText).map((patch) => {
    const paths = gitDiffPaths(patch)
    const index = indexLines(patch)
    const header = patch.slice(0, index.headerLength)
    return {
      patch,
      paths,
      label: paths?.newPath ?? firstLine(patch).slice(DIFF_HEADER.length),
      isNew: header.includes('\nnew file mode'),
      isDeleted: header.includes('\ndeleted file mode'),
      canDiscard: canDiscardGitPatch(patch),
      ...index,
    }
  })
  // A file that became a link has two patches, and neither can be taken back alone.
  const fixed = new Set(files.filter(({ canDiscard }) => !canDiscard).map(({ label }) => label))
  return files.map((file) =>
    file.canDiscard && fixed.has(file.label) ? { ...file, canDiscard: false } : file,
  )
}

export interface DiffCommitSelection {
  files: number
  /** Inside the repository, old and new ones, each once. */
  paths: string[]
}

export function diffCommitSelection(files: readonly DiffFile[]): DiffCommitSelection {
  const paths = files.flatMap(({ paths }) => (paths ? [paths.oldPath, paths.newPath] : []))
  return { files: files.length, paths: [...new Set(paths)] }
}
