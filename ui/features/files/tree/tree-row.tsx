import { ChevronRight, File, Folder, FolderOpen } from 'lucide-react'
import { memo } from 'react'
import { visibleName } from '../../../../shared/text/visible-text'

const INDENT_PX = 12

const STATUS_KINDS: Record<string, string> = {
  '?': 'success',
  A: 'success',
  M: 'warning',
  D: 'error',
  R: 'special',
  C: 'file-tree-copied',
}

/** Made of plain values, so that a reload that changes nothing draws nothing. */
export const TreeRowView = memo(function TreeRowView({
  id,
  top,
  path,
  relativePath,
  name,
  depth,
  isExpanded,
  status,
  isSelected,
  isCurrent,
  onActivate,
}: {
  id: string
  top: number
  path: string
  relativePath: string
  name: string
  depth: number
  /** Undefined of a file. */
  isExpanded: boolean | undefined
  status: string
  isSelected: boolean
  isCurrent: boolean
  onActivate: (path: string, relativePath: string, isFolder: boolean) => void
}) {
  const isFolder = isExpanded !== undefined
  const FolderIcon = isExpanded ? FolderOpen : Folder
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the tree has the focus and the keys
    // biome-ignore lint/a11y/useFocusableInteractive: as above
    <div
      id={id}
      className={`file-tree-row${isCurrent ? ' file-tree-current' : ''}`}
      role="treeitem"
      aria-level={depth + 1}
      aria-expanded={isExpanded}
      aria-selected={isSelected}
      title={visibleName(relativePath)}
      style={{
        transform: `translateY(${top}px)`,
        paddingInlineStart: 8 + INDENT_PX * (isFolder ? depth : depth + 1),
      }}
      onClick={() => onActivate(path, relativePath, isFolder)}
    >
      {isFolder ? (
        <>
          <ChevronRight className="file-tree-chevron" />
          <FolderIcon />
        </>
      ) : (
        <File />
      )}
      <span className="truncate">{visibleName(name)}</span>
      {status && (
        <span className={`badge mono ${STATUS_KINDS[status] ?? ''}`}>
          {status === '?' ? 'U' : status}
        </span>
      )}
    </div>
  )
})
