import { pathGroupKey } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { canEnter } from '../../base/silent-drive'

const MAX_CLOSED_TABS = 200

/** By the folder of each closed tab, that of its project. */
export type ClosedTabs = Readonly<Record<string, string>>

/** The user's own folder behind a tab. */
export function projectFolder(workspace: Workspace): string {
  if (workspace.kind === 'worktree') return workspace.sourcePath ?? workspace.repoRoot
  if (workspace.kind === 'folder') return workspace.path
  const main = workspace.linkedTask.repos.find(({ role }) => role === 'main')
  return main?.sourcePath ?? workspace.path
}

/** `folder` is where the tab's agents worked, with links resolved. */
export function withClosedTab(tabs: ClosedTabs, workspace: Workspace, folder: string): ClosedTabs {
  if (workspace.kind === 'folder') return tabs
  const closed = { ...tabs, [pathGroupKey(folder)]: projectFolder(workspace) }
  return Object.fromEntries(Object.entries(closed).slice(-MAX_CLOSED_TABS))
}

/** Where a conversation goes on: with a closed tab's worktree gone, in its project. */
export async function standingFolder(folder: string, tabs: ClosedTabs): Promise<string> {
  const project = tabs[pathGroupKey(folder)]
  return project && (await canEnter(folder)) === false ? project : folder
}
