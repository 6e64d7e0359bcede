/*
 * Draws one file of a diff at the place that was worked out for it: a header with its buttons and,
 * when expanded, a table of its lines. The placed file brings both the position and the range of
 * lines to draw, and DiffLinesTable cuts just those out of the patch on each render. No state is
 * kept here; toggling, focus, discarding and opening go back to the caller.
 */
import { ChevronRight, FileCode, SquareArrowOutUpRight, Undo2 } from 'lucide-react'
import { memo } from 'react'
import { visibleName } from '../../../shared/text/visible-text'
import { IconButton } from '../../controls/icon-button'
import { PathText } from '../../controls/path-text'
import { EMPTY_LINE } from '../../controls/selected-text'
import { useTranslation } from '../../i18n'
import { type DiffLine, MAX_SHOWN_CHARS, readDiffLines, shownText } from './diff-lines'
import type { PlacedFile } from './use-file-list'

const MARKERS = { hunk: '@', add: '+', remove: '-', context: ' ' } as const

export function DiffFileEntry({
  placed: { file, index, top, height, firstLine, lastLine, farLines },
  isExpanded,
  onToggle,
  onFocusChange,
  onDiscard,
  discardProblem,
  onOpen,
}: {
  placed: PlacedFile
  isExpanded: boolean
  onToggle: () => void
  /**
   * Focus and blur bubble in React, so moving between two buttons of one header reports false and
   * then true.
   */
  onFocusChange: (hasFocus: boolean) => void
  onDiscard: () => void
  /** Why its changes can't be taken back now; an empty one goes without saying. */
  discardProblem: string | null
  /**
   * Null leaves the button out altogether, unlike a discard, which is shown disabled.
   */
  onOpen: (() => void) | null
}) {
  const { t } = useTranslation()
  const { isNew, isDeleted, added, removed } = file
  const label = visibleName(file.label)
  const discardLabel = t('diff.discard.file', { path: label })
  return (
    <li className="diff-file" style={{ top, height }} aria-posinset={index + 1}>
      <div
        role="toolbar"
        className="diff-file-header"
        onFocus={() => onFocusChange(true)}
        onBlur={() => onFocusChange(false)}
      >
        <button type="button" className="quiet" aria-expanded={isExpanded} onClick={onToggle}>
          <ChevronRight className="disclosure" />
          <FileCode />
          <PathText className="mono" path={label} title={label} />
          {isNew && <span className="badge success">{t('diff.newFileBadge')}</span>}
          {isDeleted && <span className="badge error">{t('diff.deletedFileBadge')}</span>}
          {added > 0 && <span className="diff-count success">+{added}</span>}
          {removed > 0 && <span className="diff-count error">-{removed}</span>}
        </button>
        <IconButton
          title={discardProblem || discardLabel}
          label={discardLabel}
          disabled={discardProblem !== null}
          onClick={onDiscard}
        >
          <Undo2 />
        </IconButton>
        {onOpen && (
          <IconButton title={t('diff.openFile')} onClick={onOpen}>
            <SquareArrowOutUpRight />
          </IconButton>
        )}
      </div>
      {isExpanded && <DiffLinesTable {...{ file, firstLine, lastLine, farLines }} />}
    </li>
  )
}

function DiffLinesTable({
  file,
  firstLine,
  lastLine,
  farLines,
}: Pick<PlacedFile, 'file' | 'firstLine' | 'lastLine' | 'farLines'>) {
  // Reads from first up to, but not with, last. Keys count from the start of the file's shown
  // lines, not of the range: with first at 256, the third row gets 258. A row thus keeps its key,
  // and its element, when scrolling shifts the range.
  const rows = (first: number, last: number, isFar = false) =>
    readDiffLines(file.patch, file, first, last).map((line, index) => (
      <DiffRow
        // biome-ignore lint/suspicious/noArrayIndexKey: its place is all that a line is known by
        key={first + index}
        index={first + index}
        isFar={isFar}
        {...line}
      />
    ))
  const drawn = [
    ...rows(firstLine, lastLine),
    ...farLines.flatMap((line) => rows(line, line + 1, true)),
  ]
  return (
    <table
      className="diff-lines"
      aria-label={file.label}
      aria-rowcount={file.lines}
      style={{
        minWidth: `calc(${Math.min(file.columns, MAX_SHOWN_CHARS)}ch + var(--diff-gutter))`,
        marginTop: `calc(${firstLine} * var(--diff-line-height))`,
      }}
    >
      <tbody>
        {/* In order and in one list: a row that is moved or drawn anew loses its mark. */}
        {drawn.sort((a, b) => a.props.index - b.props.index)}
      </tbody>
    </table>
  )
}

/**
 * The line is spread into plain values, so memo can skip an unchanged row although readDiffLines
 * makes new objects each time.
 */
const DiffRow = memo(function DiffRow({
  index,
  isFar,
  type,
  content,
  oldLine,
  newLine,
}: DiffLine & { index: number; isFar: boolean }) {
  // The others follow each other; nothing is drawn between them and this one.
  const top = `calc(var(--diff-header-height) + ${index} * var(--diff-line-height))`
  return (
    <tr
      className={`diff-line diff-${type}`}
      aria-rowindex={index + 1}
      style={isFar ? { position: 'absolute', top } : undefined}
    >
      <td data-aside={oldLine} />
      <td data-aside={newLine} />
      <td data-aside={MARKERS[type]} />
      <td>{shownText(content) || EMPTY_LINE}</td>
    </tr>
  )
})
