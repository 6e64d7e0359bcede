import type { FileTreeNode, GitStatusEntry, GitStatusMap } from '../../../../shared/types/files'

export interface TreeRow {
  node: FileTreeNode
  depth: number
  /** Undefined of a file. */
  isExpanded: boolean | undefined
  /** Git's letter for what happened to a file, or "". */
  status: string
}

const UNMERGED = /U|AA|DD/

/** What is staged comes before what is not. Git's "U" is a conflict, and its "?" a new file. */
export function statusLetter({ index, worktree, isStaged }: GitStatusEntry): string {
  if (UNMERGED.test(index + worktree)) return 'U'
  return (isStaged ? index : worktree).trim()
}

/**
 * The lines of the tree as they stand. The folders at the top are open from the start, those below
 * closed; `toggled` are those that the user has changed.
 */
export function treeRows(
  root: FileTreeNode,
  changes: GitStatusMap,
  toggled: ReadonlySet<string>,
): TreeRow[] {
  const rows: TreeRow[] = []
  const add = (nodes: FileTreeNode[], depth: number) => {
    for (const node of nodes) {
      const { type, relativePath, children = [] } = node
      if (type === 'directory') {
        const isExpanded = (depth === 0) !== toggled.has(relativePath)
        rows.push({ node, depth, isExpanded, status: '' })
        if (isExpanded) add(children, depth + 1)
      } else {
        const entry = Object.hasOwn(changes, relativePath) ? changes[relativePath] : undefined
        const status = entry ? statusLetter(entry) : ''
        rows.push({ node, depth, isExpanded: undefined, status })
      }
    }
  }
  add(root.children ?? [], 0)
  return rows
}

/** The row that has the one at `index` as its child. */
export function parentIndex(rows: readonly TreeRow[], index: number): number {
  const depth = rows[index]?.depth ?? 0
  return rows.findLastIndex((row, above) => above < index && row.depth < depth)
}
