import './git-dialog.css'
import { useVirtualizer } from '@tanstack/react-virtual'
import { useRef } from 'react'
import { PathText } from '../../controls/path-text'
import { useTranslation } from '../../i18n'

/** As the style sheet has it. */
const ROW_HEIGHT = 24
const SPARE_ROWS = 8

/** Files that git doesn't know yet: only what is checked gets into a commit. */
export function NewFilesField({
  files,
  chosen,
  disabled = false,
  onChange,
}: {
  files: readonly string[]
  chosen: readonly string[]
  disabled?: boolean
  onChange: (chosen: string[]) => void
}) {
  const { t } = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  // A forgotten folder of packages makes tens of thousands of them.
  const { getVirtualItems, getTotalSize } = useVirtualizer({
    count: files.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    getItemKey: (index) => files[index]!,
    overscan: SPARE_ROWS,
  })
  if (files.length === 0) return null
  const isChosen = new Set(chosen)
  const leftOut = files.filter((path) => !isChosen.has(path)).length
  function toggle(path: string): void {
    if (!isChosen.delete(path)) isChosen.add(path)
    onChange(files.filter((file) => isChosen.has(file)))
  }
  return (
    <fieldset disabled={disabled}>
      <legend>{t('conveyor.dialog.newFilesLabel')}</legend>
      <div ref={scroller} className="git-dialog-files">
        <div style={{ height: getTotalSize() }}>
          {getVirtualItems().map(({ index, key, start }) => {
            const path = files[index]!
            return (
              <label key={key} style={{ top: start }}>
                <input type="checkbox" checked={isChosen.has(path)} onChange={() => toggle(path)} />
                <PathText className="mono small" path={path} title={path} />
              </label>
            )
          })}
        </div>
      </div>
      {/* Keeps its place: else the list moves under the pointer. */}
      <p
        className="notice warning small"
        role="status"
        style={{ visibility: leftOut > 0 ? undefined : 'hidden' }}
      >
        {t('conveyor.dialog.newFilesLeftOut', { count: leftOut })}
      </p>
    </fieldset>
  )
}
