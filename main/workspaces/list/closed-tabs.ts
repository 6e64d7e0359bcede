import { pathGroupKey, pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'
import { canEnter } from '../../base/silent-drive'

const MAX_CLOSED_TABS = 200

/** By the folder of each closed tab, that of its project; by that of a moved project, its next one. */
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
  const { [pathGroupKey(folder)]: next, ...others } = tabs
  return next && (await canEnter(folder)) === false ? standingFolder(next, others) : folder
}

/** All whose conversations may go on in the given one, which is among them. */
export function foldersLeadingTo(folder: string, tabs: ClosedTabs): string[] {
  const { [pathGroupKey(folder)]: _, ...others } = tabs
  const former = Object.keys(others).filter((one) => pathsEqual(others[one]!, folder))
  return [folder, ...former.flatMap((one) => foldersLeadingTo(one, others))]
}
