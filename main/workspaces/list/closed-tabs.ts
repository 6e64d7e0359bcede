import { pathGroupKey, pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { canEnter } from '../../base/silent-drive'

const MAX_CLOSED_TABS = 200

/** By a folder that may be gone, the one where its conversations go on. */
export type NextFolders = Readonly<Record<string, string>>

/** The user's own folder behind a tab. */
export function projectFolder(workspace: Workspace): string {
  if (workspace.kind === 'worktree') return workspace.sourcePath ?? workspace.repoRoot
  if (workspace.kind === 'folder') return workspace.path
  const main = workspace.linkedTask.repos.find(({ role }) => role === 'main')
  return main?.sourcePath ?? workspace.path
}

/** `folder` is where the tab's agents worked, with links resolved. */
export function withClosedTab(
  tabs: NextFolders,
  workspace: Workspace,
  folder: string,
): NextFolders {
  if (workspace.kind === 'folder') return tabs
  const closed = { ...tabs, [pathGroupKey(folder)]: projectFolder(workspace) }
  return Object.fromEntries(Object.entries(closed).slice(-MAX_CLOSED_TABS))
}

/** Where a conversation goes on: with a closed tab's worktree gone, in its project. */
export async function standingFolder(folder: string, nextFolders: NextFolders): Promise<string> {
  const { [pathGroupKey(folder)]: next, ...others } = nextFolders
  return next && (await canEnter(folder)) === false ? standingFolder(next, others) : folder
}

/** Every folder whose conversations may go on in the given one, itself included. */
export function foldersLeadingTo(folder: string, nextFolders: NextFolders): string[] {
  const steps = Object.entries(nextFolders)
  const found = new Set([folder])
  // Those added on the way have their turn too.
  for (const one of found) {
    for (const [former, next] of steps) if (pathsEqual(next, one)) found.add(former)
  }
  return [...found]
}
