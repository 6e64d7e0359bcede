/*
 * Lays out the files of a diff in one scrolling list. The font settings give the heights of
 * headers and lines, useFileList turns these into the entries to draw, and each entry is rendered
 * with callbacks bound to its file. Which files are open is the caller's state; this list only
 * proposes a new set.
 */
import type { CSSProperties } from 'react'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'
import { DiffFileEntry } from './diff-file-entry'
import type { DiffFile } from './diff-files'
import { useFileList } from './use-file-list'

/** Of the size of a letter. */
const LINE_HEIGHT = 1.5
const HEADER_HEIGHT = 2.25

/** Files to open and close. However many there are, and however long, only what is seen is drawn. */
export function DiffFileList({
  files,
  expanded,
  onExpand,
  discardProblemOf,
  onDiscard,
  openerOf,
}: {
  files: readonly DiffFile[]
  /** By their labels. */
  expanded: ReadonlySet<string>
  onExpand: (expanded: ReadonlySet<string>) => void
  discardProblemOf: (file: DiffFile) => string | null
  onDiscard: (file: DiffFile) => void
  openerOf: (file: DiffFile) => (() => void) | null
}) {
  const fontSize = useAppStore((state) => settingOf(state, 'codeEditorFontSize'))
  const textSize = useAppStore((state) => settingOf(state, 'fontSize'))
  const headerHeight = Math.round(textSize * HEADER_HEIGHT)
  // Whole pixels, handed both to the hook and, as CSS variables, to the rows. At a font size of
  // 13, 19.5 becomes 20; if the two sides used different numbers, rows would drift from their
  // computed places.
  const lineHeight = Math.round(fontSize * LINE_HEIGHT)
  const { scroller, placed, height, width, setFocused } = useFileList(files, expanded, {
    headerHeight,
    lineHeight,
  })

  // Works on a copy, as the set belongs to the caller. The delete answers false for a label that
  // wasn't in it, which is then added.
  function toggle(label: string) {
    const next = new Set(expanded)
    if (!next.delete(label)) next.add(label)
    onExpand(next)
  }

  const sizes = {
    '--diff-header-height': `${headerHeight}px`,
    '--diff-line-height': `${lineHeight}px`,
    '--diff-font-size': `${fontSize}px`,
    '--diff-width': `${width}px`,
  } as CSSProperties
  return (
    <div ref={scroller} className="diff-scroller" style={sizes}>
      <ul style={{ height }}>
        {placed.map((entry) => {
          const { file } = entry
          return (
            <DiffFileEntry
              // Git tells twice of a file that a link has replaced.
              key={`${file.label} ${file.isDeleted}`}
              placed={entry}
              isExpanded={expanded.has(file.label)}
              onToggle={() => toggle(file.label)}
              onFocusChange={(hasFocus) => setFocused(hasFocus ? file.label : null)}
              onDiscard={() => onDiscard(file)}
              discardProblem={discardProblemOf(file)}
              onOpen={openerOf(file)}
            />
          )
        })}
      </ul>
    </div>
  )
}
