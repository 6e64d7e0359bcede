import { ChevronRight, FileCode, SquareArrowOutUpRight, Undo2 } from 'lucide-react'
import { memo } from 'react'
import { visibleCode, visibleName } from '../../../shared/text/visible-text'
import { IconButton } from '../../controls/icon-button'
import { PathText } from '../../controls/path-text'
import { useTranslation } from '../../i18n'
import type { DiffFile } from './diff-files'
import { type DiffLine, readDiffLines } from './diff-lines'
import type { PlacedFile } from './use-file-list'

/** A line may be a whole program in one; to draw all of it would hold up the page. */
const MAX_SHOWN_CHARS = 5000

const MARKERS = { hunk: '@', add: '+', remove: '-', context: ' ' } as const

export function DiffFileEntry({
  placed: { file, index, top, height, firstLine, lastLine },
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
  onFocusChange: (hasFocus: boolean) => void
  onDiscard: () => void
  /** Why its changes can't be taken back now; an empty one goes without saying. */
  discardProblem: string | null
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
      {isExpanded && <DiffLinesTable file={file} firstLine={firstLine} lastLine={lastLine} />}
    </li>
  )
}

function DiffLinesTable({
  file,
  firstLine,
  lastLine,
}: {
  file: DiffFile
  firstLine: number
  lastLine: number
}) {
  const lines = readDiffLines(file.patch, file, firstLine, lastLine)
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
        {lines.map((line, index) => (
          <DiffRow
            // biome-ignore lint/suspicious/noArrayIndexKey: its place is all that a line is known by
            key={firstLine + index}
            index={firstLine + index}
            {...line}
          />
        ))}
      </tbody>
    </table>
  )
}

const DiffRow = memo(function DiffRow({
  index,
  type,
  content,
  oldLine,
  newLine,
}: DiffLine & { index: number }) {
  return (
    <tr className={`diff-line diff-${type}`} aria-rowindex={index + 1}>
      <td data-aside={oldLine} />
      <td data-aside={newLine} />
      <td data-aside={MARKERS[type]} />
      <td>
        {visibleCode(
          content.length > MAX_SHOWN_CHARS ? `${content.slice(0, MAX_SHOWN_CHARS)}…` : content,
        )}
      </td>
    </tr>
  )
})
