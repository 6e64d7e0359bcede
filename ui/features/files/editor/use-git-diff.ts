/*
 * Fetches the git diff of one file and keeps it only while it belongs to the text being shown. The
 * effect loads once at the start, then again after a file change or when the window gains focus.
 * Each result is stored in a snapshot tagged with the path, workspace and saved text it was read
 * for. Every render compares those tags with the present values, so a snapshot from an earlier
 * file or text counts as no diff until the next load ends.
 */
import { useEffect, useState } from 'react'
import { formatIpcError } from '../../../failures'
import { useAppStore } from '../../../store'
import { createStaleGuard } from '../../../store/stale-guard'
import { selectWorkspaceKey } from '../workspace-changes'

const GIT_MARKER_RELOAD_DEBOUNCE_MS = 300
const NOTHING = { diff: '', error: null }

interface GitSnapshot {
  filePath: string
  workspaceKey: string
  savedValue: string
  diff: string
  error: string | null
}

/** How a file differs from the repository's index, as long as the text is the one on the disk. */
export function useGitDiff(
  filePath: string,
  savedValue: string,
): Pick<GitSnapshot, 'diff' | 'error'> {
  const workspaceKey = useAppStore(selectWorkspaceKey)
  const [snapshot, setSnapshot] = useState<GitSnapshot | null>(null)

  useEffect(() => {
    if (workspaceKey === null) return
    const { files, onFileChange } = window.vellDesktop
    const loads = createStaleGuard()
    let timer: ReturnType<typeof setTimeout> | undefined

    async function load(): Promise<void> {
      const isLatest = loads.begin()
      let read: Pick<GitSnapshot, 'diff' | 'error'>
      try {
        const diff = await files.getDiff(filePath)
        if (!isLatest()) return
        // A diff of another text would mark the wrong lines. The file itself may be gone.
        const onDisk = () => files.read(filePath).catch(() => null)
        // An empty diff marks no line, so the second read is spared. A failed read gives null,
        // which equals no string, so the diff of a deleted file is dropped.
        const isShown = diff === '' || (await onDisk()) === savedValue
        read = isShown ? { diff, error: null } : NOTHING
      } catch (error) {
        read = { diff: '', error: formatIpcError(error) }
      }
      if (isLatest()) setSnapshot({ filePath, workspaceKey: workspaceKey!, savedValue, ...read })
    }
    function loadSoon(): void {
      clearTimeout(timer)
      // Each event restarts the wait: changes at 0, 100 and 200 ms lead to one load at 500 ms.
      timer = setTimeout(load, GIT_MARKER_RELOAD_DEBOUNCE_MS)
    }

    void load()
    const unsubscribe = onFileChange(loadSoon)
    window.addEventListener('focus', loadSoon)
    return () => {
      // Begun without a load behind it, this makes the loads still under way stale, so none of
      // them sets a snapshot after the cleanup.
      loads.begin()
      clearTimeout(timer)
      unsubscribe()
      window.removeEventListener('focus', loadSoon)
    }
  }, [filePath, savedValue, workspaceKey])

  const counts =
    snapshot?.filePath === filePath &&
    snapshot.workspaceKey === workspaceKey &&
    snapshot.savedValue === savedValue
  return counts ? snapshot : NOTHING
}
