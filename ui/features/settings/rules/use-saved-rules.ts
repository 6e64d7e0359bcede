import { useEffect, useRef, useState } from 'react'
import type {
  PermissionRule,
  PermissionScope,
  WorkspaceRulesStatus,
} from '../../../../shared/types/permissions'
import { formatIpcError } from '../../../failures'

interface SavedRules {
  rules: PermissionRule[]
  exists: boolean
  /** Why the file's rules can't be shown. */
  loadError: string | null
}

interface Read extends Record<PermissionScope, SavedRules> {
  folder: string | undefined
  status: WorkspaceRulesStatus | null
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
  drafts: Record<PermissionScope, object | null>,
) {
  const [read, setRead] = useState<Read>({ folder, global: EMPTY, workspace: EMPTY, status: null })
  const [loads, setLoads] = useState(0)
  const isReading = useRef(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each is a reason to read again
  useEffect(() => {
    let isLatest = true
    isReading.current = true
    Promise.all([
      readRules('global', undefined),
      readRules('workspace', folder),
      window.vellDesktop.permissionRules.workspaceStatus().catch(() => null),
    ]).then(([global, workspace, status]) => {
      if (!isLatest) return
      isReading.current = false
      setRead({ folder, global, workspace, status })
    })
    return () => {
      isLatest = false
    }
  }, [folder, drafts.global === null, drafts.workspace === null, loads])

  // Until the rules of another workspace are here, none are shown.
  const isOwn = read.folder === folder
  const saved = { global: read.global, workspace: isOwn ? read.workspace : EMPTY }
  const isStatusOwn = read.status?.workspacePath === (folder ?? null)
  return {
    saved,
    status: isStatusOwn ? read.status : null,
    isReading: () => isReading.current,
    reload: () => setLoads((count) => count + 1),
  }
}
