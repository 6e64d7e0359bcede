import './changed-file-rows.css'
import { useMemo } from 'react'
import { visibleName } from '../../../shared/text/visible-text'
import type { GitStatusMap } from '../../../shared/types/files'
import { PathText } from '../../controls/path-text'
import { formatGitStatus } from './git-status-tag'

export const MAX_CHANGED_FILE_ROWS = 8

/** The first of the changed files, each of which leads to the changes. */
export function ChangedFileRows({
  changes,
  onOpen,
}: {
  changes: GitStatusMap
  onOpen: () => void
}) {
  const rows = useMemo(
    () =>
      Object.entries(changes)
        .sort(([a], [b]) => a.localeCompare(b))
        .slice(0, MAX_CHANGED_FILE_ROWS),
    [changes],
  )
  return rows.map(([path, entry]) => (
    <button
      key={path}
      type="button"
      className="quiet changed-file"
      title={visibleName(path)}
      onClick={onOpen}
    >
      <span className="badge mono">{formatGitStatus(entry)}</span>
      <PathText path={path} />
    </button>
  ))
}
