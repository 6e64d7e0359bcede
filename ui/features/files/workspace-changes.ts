import { workspaceRelativeGitPath } from '../../../shared/git/paths'
import type { GitStatusMap } from '../../../shared/types/files'
import { oneAtATime } from '../../store/one-at-a-time'
import type { AppStore } from '../../store/store'

/** Another one for a workspace whose folder was changed; null without a workspace. */
export const selectWorkspaceKey = ({ activeWorkspace }: AppStore): string | null =>
  activeWorkspace && `${activeWorkspace.id}:${activeWorkspace.path}`

async function readChanges(workspaceKey: string): Promise<GitStatusMap> {
  const { files } = window.vellDesktop
  const [workspaceId] = workspaceKey.split(':', 1)
  const [status, prefix] = await Promise.all([
    files.getGitStatus(workspaceId),
    files.getGitPrefix(workspaceId),
  ])
  return Object.fromEntries(
    Object.entries(status)
      .map(([path, entry]) => [workspaceRelativeGitPath(path, prefix), entry] as const)
      .filter(([path]) => !path.startsWith('../')),
  )
}

let reader: { workspaceKey: string; read: () => Promise<GitStatusMap> } | undefined

/** What git reports of a workspace's own files, by their path in it. */
export function readWorkspaceChanges(workspaceKey: string): Promise<GitStatusMap> {
  // A slow repository left behind holds up nobody.
  if (reader?.workspaceKey !== workspaceKey) {
    reader = { workspaceKey, read: oneAtATime(() => readChanges(workspaceKey)) }
  }
  return reader.read()
}
