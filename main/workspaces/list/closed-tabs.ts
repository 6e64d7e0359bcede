import { pathGroupKey } from '../../../shared/paths'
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
  const passed = new Set([folder])
  for (const one of passed) {
    const next = nextFolders[pathGroupKey(one)]
    if (!next || (await canEnter(one)) !== false) return one
    passed.add(next)
  }
  // A project that was moved to and fro, and is gone now.
  return folder
}

/** Every folder whose conversations may go on in the given one, itself included. */
export function foldersLeadingTo(folder: string, nextFolders: NextFolders): string[] {
  const steps = Object.entries(nextFolders).map(([one, next]) => [one, pathGroupKey(next)] as const)
  const found = new Set([folder])
  // Those added on the way have their turn too.
  for (const one of found) {
    const key = pathGroupKey(one)
    for (const [former, next] of steps) if (next === key) found.add(former)
  }
  return [...found]
}
