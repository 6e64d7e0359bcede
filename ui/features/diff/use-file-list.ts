import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { DiffFile } from './diff-files'
import { useMarkedLines } from './marked-lines'

export interface PlacedFile {
  file: DiffFile
  index: number
  top: number
  height: number
  /** Those of its lines that are near the eye; none of a closed one. */
  firstLine: number
  lastLine: number
  /** Others where a mark begins or ends, with those next to them for the arrow keys. */
  farLines: number[]
}

interface Measures {
  headerHeight: number
  lineHeight: number
}

/** Lines drawn above and below what is on screen. */
const SPARE_LINES = 20

/** The first of these ascending numbers that is greater, by its place. */
function firstAbove(values: Float64Array, value: number): number {
  let low = 0
  let high = values.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (values[middle]! > value) high = middle
    else low = middle + 1
  }
  return low
}

/**
 * Where each file stands in a long list, and which part of it is to be drawn. What the reader has at
 * the top of the list stays there when something above it changes.
 */
export function useFileList(
  files: readonly DiffFile[],
  expanded: ReadonlySet<string>,
  { headerHeight, lineHeight }: Measures,
) {
  const scroller = useRef<HTMLDivElement>(null)
  const [view, setView] = useState({ top: 0, height: 0, width: 0 })
  const [focused, setFocused] = useState<string | null>(null)

  /** The end of each file, which is the start of the next. */
  const ends = useMemo(() => {
    const all = new Float64Array(files.length)
    let end = 0
    files.forEach(({ label, lines }, index) => {
      end += headerHeight + (expanded.has(label) ? lines * lineHeight : 0)
      all[index] = end
    })
    return all
  }, [files, expanded, headerHeight, lineHeight])
  const topOf = (index: number) => (index > 0 ? ends[index - 1]! : 0)

  useLayoutEffect(() => {
    const element = scroller.current!
    const look = () =>
      setView({
        top: element.scrollTop,
        height: element.clientHeight,
        width: element.clientWidth,
      })
    const resizes = new ResizeObserver(look)
    resizes.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      resizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [])

  useKeptPlace(scroller, files, ends, headerHeight)

  const from = firstAbove(ends, view.top)
  const to = Math.min(files.length - 1, firstAbove(ends, view.top + view.height))
  // Those next to them, so that Tab finds its way.
  const near = new Set<number>()
  for (let index = Math.max(0, from - 1); index <= Math.min(files.length - 1, to + 1); index++) {
    near.add(index)
  }
  // What has the focus, or an end of the mark, would lose it.
  const marked = useMarkedLines(scroller, files, expanded, headerHeight)
  for (const kept of [focused, ...marked.map(({ label }) => label)]) {
    const index = files.findIndex(({ label }) => label === kept)
    if (index >= 0) near.add(index)
  }

  const placed = [...near]
    .sort((a, b) => a - b)
    .map((index): PlacedFile => {
      const file = files[index]!
      const top = topOf(index)
      const linesTop = top + headerHeight
      const lineCount = expanded.has(file.label) ? file.lines : 0
      const lineAt = (y: number) => Math.floor((y - linesTop) / lineHeight)
      const firstLine = Math.min(lineCount, Math.max(0, lineAt(view.top) - SPARE_LINES))
      const last = Math.min(lineCount, lineAt(view.top + view.height) + 1 + SPARE_LINES)
      const lastLine = Math.max(firstLine, last)
      const farLines = marked
        .flatMap(({ label, row }) => (label === file.label ? [row - 2, row - 1, row] : []))
        .filter((line) => line >= 0 && line < lineCount && (line < firstLine || line >= lastLine))
      return {
        file,
        index,
        top,
        height: ends[index]! - top,
        firstLine,
        lastLine,
        farLines: [...new Set(farLines)],
      }
    })
  return { scroller, placed, height: ends.at(-1) ?? 0, width: view.width, setFocused }
}

function useKeptPlace(
  scroller: RefObject<HTMLDivElement | null>,
  files: readonly DiffFile[],
  ends: Float64Array,
  headerHeight: number,
): void {
  const shown = useRef({ files, ends })
  useLayoutEffect(() => {
    const element = scroller.current!
    const before = shown.current
    shown.current = { files, ends }
    const top = element.scrollTop
    if (before.ends === ends || top === 0) return
    const index = firstAbove(before.ends, top)
    const label = before.files[index]?.label
    const next = files.findIndex((file) => file.label === label)
    if (next < 0) return
    const offset = top - (index > 0 ? before.ends[index - 1]! : 0)
    const start = next > 0 ? ends[next - 1]! : 0
    // Of a file that was closed, the header is what is left to see.
    element.scrollTop = start + Math.min(offset, ends[next]! - start - headerHeight)
  }, [scroller, files, ends, headerHeight])
}
