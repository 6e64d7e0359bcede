import type { Workspace } from '../../../shared/types/workspace'
import { workspaceTrustStore } from '../../settings/workspace-trust'

/** By folder, whether the user trusted it when an agent learned of it. */
export type KnownTrust = ReadonlyMap<string, boolean>

/** Each repository of a linked task is trusted by itself. */
export function readTrust(workspace: Workspace): KnownTrust {
  const repos = workspace.kind === 'repoSet' ? workspace.linkedTask.repos : []
  const folders = [workspace.path, ...repos.map(({ workPath }) => workPath)]
  return new Map(folders.map((folder) => [folder, workspaceTrustStore.isTrusted(folder)]))
}

/** What the user has done since. */
export function trustChange(known: KnownTrust): 'granted' | 'withdrawn' | null {
  const changed = [...known].filter(
    ([folder, was]) => workspaceTrustStore.isTrusted(folder) !== was,
  )
  if (changed.length === 0) return null
  return changed.some(([, was]) => was) ? 'withdrawn' : 'granted'
}
