import type { GitStatusEntry, GitStatusMap } from '../../../../shared/types/files'
import type { GitConveyorStatus } from '../../../../shared/types/git'
import type { Translate } from '../../../i18n'

/** Which of the changes a commit is to take. */
export interface ConveyorSelection {
  /** Of the repository that the paths belong to. */
  folder: string
  files: number
  /** Inside the repository. */
  paths: string[]
}

export type PublishAction = 'commitPush' | 'push' | 'pushBlocked' | null

const isCommittable = ({ isStaged, worktree }: GitStatusEntry) =>
  isStaged || ![' ', '?', '!'].includes(worktree)
const isNewFile = (entry: GitStatusEntry | undefined) =>
  entry?.index === '?' && entry.worktree === '?'

type SelectedPaths = Pick<ConveyorSelection, 'paths'>

export function committablePaths(entries: GitStatusMap, selection?: SelectedPaths): string[] {
  const paths = selection?.paths ?? Object.keys(entries)
  return paths.filter((path) => entries[path] && isCommittable(entries[path]))
}

export const selectionNewFiles = (entries: GitStatusMap, selection?: SelectedPaths): string[] =>
  selection?.paths.filter((path) => isNewFile(entries[path])) ?? []

/** What a commit of these paths has to offer, and what of the chosen new files is still new. */
export function commitContent(
  entries: GitStatusMap,
  paths: string[] | undefined,
  chosen: readonly string[],
) {
  const selection = paths && { paths }
  const selectableNewFiles = selectionNewFiles(entries, selection)
  const isChosen = new Set(chosen)
  return {
    selectableNewFiles,
    newFiles: selectableNewFiles.filter((path) => isChosen.has(path)),
    hasTrackedChanges: committablePaths(entries, selection).length > 0,
  }
}

export function gitPublishAction(
  status: GitConveyorStatus | null,
  hasCommittableChanges: boolean,
): PublishAction {
  if (hasCommittableChanges) return 'commitPush'
  if (!status?.branch || !status.head) return null
  if (status.hasUpstream && status.ahead === 0) return null
  return status.dirtyTrackedFiles > 0 ? 'pushBlocked' : 'push'
}

export function commitButtons(publishAction: PublishAction, hasNewFiles: boolean) {
  const hasChanges = publishAction === 'commitPush'
  return {
    commit: hasChanges || hasNewFiles,
    commitPush: hasChanges || (hasNewFiles && publishAction === null),
  }
}

/** Why no pull request can be opened now; null when one can. */
export function pullRequestBlocker(status: GitConveyorStatus | null, t: Translate): string | null {
  if (status?.untrusted) return status.untrusted
  if (!status?.branch) return t('conveyor.errors.branchRequired')
  const { branch, baseBranch, dirtyTrackedFiles, aheadOfBase, ahead, hasUpstream } = status
  const base = baseBranch ?? ''
  if (branch === baseBranch) return t('conveyor.errors.prOnBaseBranch', { base })
  if (dirtyTrackedFiles > 0) return t('conveyor.errors.commitBeforePr')
  if (aheadOfBase === 0) return t('conveyor.errors.prNothingToMerge', { base })
  if (ahead > 0 || !hasUpstream) return t('conveyor.errors.pushBeforePr')
  if (!status.pullRequestRepo) return t('conveyor.errors.prNeedsGitHub')
  if (!baseBranch) return t('conveyor.errors.prBaseMissing')
  return null
}
