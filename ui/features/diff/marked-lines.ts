import { type RefObject, useLayoutEffect, useState } from 'react'
import { visibleName } from '../../../shared/text/visible-text'
import { isSameData } from '../../../shared/values'
import { selectedEditor } from '../../controls/editor-clipboard'
import type { DiffFile } from './diff-files'
import { readDiffLines, shownText } from './diff-lines'

export interface MarkEnd {
  /** Of its file. */
  label: string
  /** 0 is the header of the file, 1 its first line. */
  row: number
}

/**
 * Only the lines near the eye are drawn, but a mark may reach much further. A copy takes its text
 * from the diff. The browser keeps the mark itself, as long as the lines at its ends, which are
 * returned, stay drawn.
 */
export function useMarkedLines(
  scroller: RefObject<HTMLElement | null>,
  files: readonly DiffFile[],
  expanded: ReadonlySet<string>,
  headerHeight: number,
): readonly MarkEnd[] {
  const [ends, setEnds] = useState<readonly MarkEnd[]>([])
  useLayoutEffect(() => {
    const list = scroller.current!
    const look = () => {
      const { anchorNode, anchorOffset, focusNode, focusOffset } = window.getSelection()!
      const next = [
        placeOf(list, anchorNode, anchorOffset),
        placeOf(list, focusNode, focusOffset),
      ].flatMap((place) => (place ? { label: files[place.index]!.label, row: place.row } : []))
      setEnds((ends) => (isSameData(ends, next) ? ends : next))
    }
    const copy = (event: ClipboardEvent) => {
      const selection = window.getSelection()!
      if (selection.isCollapsed || selectedEditor() !== list) return
      const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0)
      const start = placeOf(list, startContainer, startOffset)!
      const end = placeOf(list, endContainer, endOffset)!
      event.clipboardData?.setData('text/plain', readText(files, expanded, start, end))
      event.preventDefault()
    }
    const release = (event: MouseEvent) => endWithin(list, headerHeight, event)
    document.addEventListener('selectionchange', look)
    document.addEventListener('mouseup', release)
    list.addEventListener('copy', copy)
    return () => {
      document.removeEventListener('selectionchange', look)
      document.removeEventListener('mouseup', release)
      list.removeEventListener('copy', copy)
    }
  }, [scroller, files, expanded, headerHeight])
  return ends
}

interface Place {
  index: number
  row: number
  column: number
}

/** In the last row that begins before it. */
function placeOf(list: Element, node: Node | null, offset: number): Place | null {
  if (!list.contains(node)) return null
  const before = document.createRange()
  before.setStart(list, 0)
  before.setEnd(node!, offset)
  const rows = [...list.querySelectorAll('.diff-file-header, .diff-line')]
  const row = rows.findLast((row) => before.intersectsNode(row)) ?? rows[0]!
  before.setStart(row, 0)
  return {
    index: Number(row.closest('.diff-file')!.ariaPosInSet) - 1,
    row: Number(row.ariaRowIndex ?? 0),
    column: before.toString().length,
  }
}

function readText(
  files: readonly DiffFile[],
  expanded: ReadonlySet<string>,
  start: Place,
  end: Place,
): string {
  const texts = files.slice(start.index, end.index + 1).map((file) => {
    const lines = expanded.has(file.label) ? readDiffLines(file.patch, file, 0, file.lines) : []
    return [visibleName(file.label), ...lines.map(({ content }) => shownText(content))]
  })
  // The end first: both may be in the same line.
  const last = texts.at(-1)!
  last.splice(end.row, last.length, last[end.row]!.slice(0, end.column))
  const first = texts[0]!
  first.splice(0, start.row + 1, first[start.row]!.slice(start.column))
  return texts.flat().join('\n')
}

/** On the left edge of the list lies what changes the width of the pane. */
const HANDLE_WIDTH = 8

/** Who drags past an edge to scroll on wants the lines up to there, not all that follow. */
function endWithin(list: Element, headerHeight: number, { clientX, clientY }: MouseEvent): void {
  const selection = window.getSelection()!
  const { isCollapsed, anchorNode, focusNode } = selection
  if (isCollapsed || !list.contains(anchorNode) || list.contains(focusNode)) return
  const { left, top } = list.getBoundingClientRect()
  const x = Math.min(Math.max(clientX, left + HANDLE_WIDTH), left + list.clientWidth - 1)
  const y = Math.min(Math.max(clientY, top + headerHeight + 1), top + list.clientHeight - 1)
  const edge = document.caretRangeFromPoint(x, y)
  if (edge) selection.extend(edge.startContainer, edge.startOffset)
}
