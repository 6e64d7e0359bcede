import { useCallback, useEffect, useState } from 'react'
import type {
  PermissionRule,
  PermissionScope,
  WorkspaceRulesStatus,
} from '../../../shared/types/permissions'
import { formatIpcError } from '../../failures'

interface SavedRules {
  rules: PermissionRule[]
  exists: boolean
  /** Why the file's rules can't be shown. */
  loadError: string | null
}

const EMPTY: SavedRules = { rules: [], exists: false, loadError: null }

async function readRules(scope: PermissionScope, folder: string | undefined): Promise<SavedRules> {
  if (scope === 'workspace' && folder === undefined) return EMPTY
  const { permissionRules } = window.vellDesktop
  const answer = await permissionRules
    .get(scope, folder)
    .catch((error) => ({ ok: false as const, error: formatIpcError(error) }))
  if (!answer.ok) return { rules: [], exists: true, loadError: answer.error }
  return { rules: answer.rules, exists: answer.exists, loadError: null }
}

/** The rules files of a workspace as they stand on disk, read again whenever a draft ends. */
export function useSavedRules(
  folder: string | undefined,
  drafts: Record<PermissionScope, PermissionRule[] | null>,
) {
  const [read, setRead] = useState({ folder, global: EMPTY, workspace: EMPTY })
  const [status, setStatus] = useState<WorkspaceRulesStatus | null>(null)
  const [loads, setLoads] = useState(0)
  const edited = `${drafts.global !== null} ${drafts.workspace !== null}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: each is a reason to read again
  useEffect(() => {
    let isLatest = true
    Promise.all([
      readRules('global', undefined),
      readRules('workspace', folder),
      window.vellDesktop.permissionRules.workspaceStatus().catch(() => null),
    ]).then(([global, workspace, answered]) => {
      if (!isLatest) return
      setRead({ folder, global, workspace })
      setStatus(answered)
    })
    return () => {
      isLatest = false
    }
  }, [folder, edited, loads])

  const reload = useCallback(() => setLoads((count) => count + 1), [])
  // Until the rules of another workspace are here, none are shown.
  const isOwn = read.folder === folder
  const saved = { global: read.global, workspace: isOwn ? read.workspace : EMPTY }
  const isStatusOwn = status?.workspacePath === (folder ?? null)
  return { saved, status: isStatusOwn ? status : null, setStatus, reload }
}
