import { ChevronRight, FileCode, SquareArrowOutUpRight, Undo2 } from 'lucide-react'
import { memo, useMemo } from 'react'
import { IconButton } from '../controls/icon-button'
import { useTranslation } from '../i18n'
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
  const { label, isNew, isDeleted, added, removed } = file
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
          <span className="truncate mono" title={label}>
            {label}
          </span>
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
  const { patch, lines: count, label } = file
  const lines = useMemo(() => readDiffLines(patch, count), [patch, count])
  const rows = Array.from({ length: lastLine - firstLine }, (_, index) => firstLine + index)
  return (
    <table
      className="diff-lines"
      aria-label={label}
      aria-rowcount={count}
      style={{
        minWidth: `calc(${Math.min(lines.columns, MAX_SHOWN_CHARS)}ch + var(--diff-gutter))`,
        marginTop: `calc(${firstLine} * var(--diff-line-height))`,
      }}
    >
      <tbody>
        {rows.map((index) => (
          <DiffRow key={index} index={index} lines={lines} />
        ))}
      </tbody>
    </table>
  )
}

const shortened = ({ content }: DiffLine) =>
  content.length > MAX_SHOWN_CHARS ? `${content.slice(0, MAX_SHOWN_CHARS)}…` : content

const DiffRow = memo(function DiffRow({
  index,
  lines,
}: {
  index: number
  lines: ReturnType<typeof readDiffLines>
}) {
  const line = lines.at(index)
  return (
    <tr className={`diff-line diff-${line.type}`} aria-rowindex={index + 1}>
      <td>{line.oldLine}</td>
      <td>{line.newLine}</td>
      <td>{MARKERS[line.type]}</td>
      <td>{shortened(line)}</td>
    </tr>
  )
})
