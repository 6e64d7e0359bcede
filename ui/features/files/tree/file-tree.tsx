import './file-tree.css'
import { useVirtualizer } from '@tanstack/react-virtual'
import { FolderX, GitBranch, LoaderCircle } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useId, useMemo, useRef, useState } from 'react'
import { baseName } from '../../../../shared/paths'
import type { FileTreeNode, GitStatusMap } from '../../../../shared/types/files'
import { openFilePreview } from '../../../commands/open-file-preview'
import { inBackground } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { selectWorkspaceKey } from '../workspace-changes'
import { TreeRowView } from './tree-row'
import { parentIndex, treeRows } from './tree-rows'
import { useWorkspaceTree } from './use-workspace-tree'

const ROW_HEIGHT = 24
/** Beyond what can be seen, so that scrolling shows no gaps. */
const SPARE_ROWS = 15

/** The files of the workspace in front, in a side panel of the chat. */
export function FileTree() {
  const workspaceKey = useAppStore(selectWorkspaceKey)
  const { t } = useTranslation()
  if (workspaceKey === null) {
    return <Notice title={t('files.tree.noWorkspaceOpen')} hint={t('files.tree.noWorkspaceHint')} />
  }
  return <WorkspaceFiles key={workspaceKey} workspaceKey={workspaceKey} />
}

function WorkspaceFiles({ workspaceKey }: { workspaceKey: string }) {
  const { t } = useTranslation()
  const path = useAppStore((state) => state.activeWorkspace?.path)
  const { isLoading, tree, branch, changes, isFolderMissing, error } =
    useWorkspaceTree(workspaceKey)

  if (isLoading) return <LoaderCircle className="file-tree-loading spinning" />
  if (isFolderMissing) {
    return (
      <Notice
        title={t('files.tree.folderNotFound')}
        detail={path}
        hint={t('files.tree.folderMissingHint')}
      />
    )
  }
  if (!tree) return <Notice title={error ?? ''} detail={path} />
  return (
    <section className="file-tree" aria-label={t('chat.toolbar.fileTree')}>
      <header className="file-tree-branch muted small">
        {branch && (
          <>
            <GitBranch />
            <span className="truncate" title={branch}>
              {branch}
            </span>
          </>
        )}
      </header>
      <TreeRows tree={tree} changes={changes} />
    </section>
  )
}

function Notice({ title, detail, hint }: { title: string; detail?: string; hint?: string }) {
  return (
    <div className="file-tree-notice" role="status">
      <FolderX />
      <strong>{title}</strong>
      {detail && <span className="mono small">{detail}</span>}
      {hint && <span className="muted small">{hint}</span>}
    </div>
  )
}

function TreeRows({ tree, changes }: { tree: FileTreeNode; changes: GitStatusMap }) {
  const { t } = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  const listId = useId()
  const [toggled, setToggled] = useState<ReadonlySet<string>>(new Set())
  const [selectedFile, setSelectedFile] = useState<string | null>(null)
  /** Where the keys act. */
  const [current, setCurrent] = useState<string | null>(null)
  const rows = useMemo(() => treeRows(tree, changes, toggled), [tree, changes, toggled])
  const currentIndex = rows.findIndex(({ node }) => node.relativePath === current)
  const { getVirtualItems, getTotalSize, scrollToIndex } = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    getItemKey: (index) => rows[index]!.node.relativePath,
    overscan: SPARE_ROWS,
  })

  // The opened file takes room from the tree, and may leave its own row below the edge.
  useEffect(() => {
    if (selectedFile === null) return
    const row = scroller.current?.querySelector('[aria-selected="true"]')
    row?.scrollIntoView({ block: 'nearest' })
  }, [selectedFile])

  const toggle = useCallback((path: string) => {
    setToggled((before) => {
      const next = new Set(before)
      if (!next.delete(path)) next.add(path)
      return next
    })
  }, [])
  const activate = useCallback(
    (path: string, relativePath: string, isFolder: boolean) => {
      setCurrent(relativePath)
      if (isFolder) {
        toggle(relativePath)
        return
      }
      const name = baseName(relativePath)
      const open = async () => {
        if (await openFilePreview({ name, path, relativePath })) setSelectedFile(relativePath)
      }
      inBackground(open())
    },
    [toggle],
  )

  function moveTo(index: number): void {
    const row = rows[Math.max(0, Math.min(index, rows.length - 1))]
    if (!row) return
    setCurrent(row.node.relativePath)
    scrollToIndex(rows.indexOf(row))
  }

  /** The keys that trees have everywhere. */
  function answerKey(key: string): boolean {
    const row = rows[currentIndex]
    if (key === 'ArrowDown') moveTo(currentIndex + 1)
    else if (key === 'ArrowUp') moveTo(currentIndex - 1)
    else if (key === 'Home') moveTo(0)
    else if (key === 'End') moveTo(rows.length - 1)
    else if (!row) return false
    else if (key === 'Enter' || key === ' ') {
      activate(row.node.path, row.node.relativePath, row.isExpanded !== undefined)
    } else if (key === 'ArrowRight') {
      if (row.isExpanded === false) toggle(row.node.relativePath)
      else if (row.isExpanded) moveTo(currentIndex + 1)
    } else if (key === 'ArrowLeft') {
      if (row.isExpanded) toggle(row.node.relativePath)
      else if (row.depth > 0) moveTo(parentIndex(rows, currentIndex))
    } else return false
    return true
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey) return
    if (answerKey(event.key)) event.preventDefault()
  }

  const shown = getVirtualItems()
  const rowId = (index: number) => `${listId}-${index}`
  const isCurrentDrawn = shown.some(({ index }) => index === currentIndex)
  return (
    <div
      ref={scroller}
      className="file-tree-rows"
      role="tree"
      aria-label={t('chat.toolbar.fileTree')}
      tabIndex={0}
      aria-activedescendant={isCurrentDrawn ? rowId(currentIndex) : undefined}
      onKeyDown={onKeyDown}
    >
      <div role="presentation" style={{ height: getTotalSize() }}>
        {shown.map(({ index, key, start }) => {
          const { node, depth, isExpanded, status } = rows[index]!
          return (
            <TreeRowView
              key={key}
              id={rowId(index)}
              top={start}
              path={node.path}
              relativePath={node.relativePath}
              name={node.name}
              depth={depth}
              isExpanded={isExpanded}
              status={status}
              isSelected={node.relativePath === selectedFile}
              isCurrent={index === currentIndex}
              onActivate={activate}
            />
          )
        })}
      </div>
    </div>
  )
}
