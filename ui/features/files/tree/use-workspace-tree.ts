import { useEffect, useState } from 'react'
import type { FileTreeNode, GitStatusMap } from '../../../../shared/types/files'
import { formatIpcError, inBackground } from '../../../failures'
import { oneAtATime } from '../../../store/one-at-a-time'
import { useChatVisible } from '../../../store/views/visibility'
import { readWorkspaceChanges } from '../workspace-changes'

const TREE_DEPTH = 4
/** Changes deep in a project are not reported. */
const SAFETY_POLL_MS = 15_000

interface WorkspaceTree {
  isLoading: boolean
  tree: FileTreeNode | null
  branch: string | null
  changes: GitStatusMap
  isFolderMissing: boolean
  error: string | null
}

/** The files of a workspace, kept up to date while they can be seen. */
export function useWorkspaceTree(workspaceKey: string): WorkspaceTree {
  const isVisible = useChatVisible()
  const [state, setState] = useState<WorkspaceTree>({
    isLoading: true,
    tree: null,
    branch: null,
    changes: {},
    isFolderMissing: false,
    error: null,
  })

  useEffect(() => {
    if (!isVisible) return
    const { files, workspace, onFileChange } = window.vellDesktop
    let isWanted = true
    const show = (news: Partial<WorkspaceTree>) => {
      if (isWanted) setState((before) => ({ ...before, ...news, isLoading: false }))
    }

    async function loadFiles(): Promise<void> {
      try {
        const [tree, branch] = await Promise.all([files.getTree(TREE_DEPTH), files.getGitBranch()])
        show({ tree, branch, isFolderMissing: false, error: null })
      } catch (error) {
        const exists = await workspace.pathExists().catch(() => true)
        show({ tree: null, isFolderMissing: !exists, error: formatIpcError(error) })
      }
    }
    // The files don't wait for git, nor do they need it.
    const refresh = oneAtATime(async () => {
      const changes = readWorkspaceChanges(workspaceKey).catch(() => ({}))
      await loadFiles()
      show({ changes: await changes })
    })
    const load = () => inBackground(refresh())
    const loadIfSeen = () => {
      if (!document.hidden) load()
    }

    load()
    const unsubscribe = onFileChange(loadIfSeen)
    const poll = setInterval(loadIfSeen, SAFETY_POLL_MS)
    window.addEventListener('focus', load)
    return () => {
      isWanted = false
      unsubscribe()
      clearInterval(poll)
      window.removeEventListener('focus', load)
    }
  }, [workspaceKey, isVisible])

  return state
}
