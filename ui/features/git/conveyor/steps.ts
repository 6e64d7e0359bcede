import { pushDestination } from '../../../../shared/git/push-destination'
import type {
  BranchTarget,
  CommitSelectionRequest,
  GitConveyorStatus,
} from '../../../../shared/types/git'
import { formatIpcError } from '../../../failures'
import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { workspaceName } from '../tell-elsewhere'

const SHORT_SHA_CHARS = 8

export const shortSha = ({ head }: GitConveyorStatus): string => head.slice(0, SHORT_SHA_CHARS)

const isActive = (workspaceId: string) => useAppStore.getState().activeWorkspace?.id === workspaceId

export function assertWorkspace(workspaceId: string): void {
  if (!isActive(workspaceId)) throw new Error(t('conveyor.errors.workspaceChanged'))
}

/**
 * Null when the user doesn't want it after all. After a commit, which may have taken long, the
 * question may find the user typing, or in another project.
 */
export async function pushConveyorBranch(
  target: BranchTarget,
  status: GitConveyorStatus,
  { isFollowUp = false } = {},
): Promise<GitConveyorStatus | null> {
  const { workspaceId, branch } = target
  const destination = pushDestination(status)
  const isConfirmed = await useAppStore.getState().requestConfirm({
    title: isActive(workspaceId)
      ? t('conveyor.pushConfirm.title')
      : t('conveyor.pushConfirm.titleElsewhere', { name: workspaceName(workspaceId) }),
    message: t('conveyor.pushConfirm.message', { branch, target: destination }),
    confirmLabel: t('conveyor.push'),
    cancelLabel: t('common.cancel'),
    danger: true,
    unasked: isFollowUp,
  })
  return isConfirmed ? window.vellDesktop.git.push(target, destination) : null
}

/** The commit was made: whoever asked for it must not ask again. */
export class PushAfterCommitError extends Error {}

export interface ConveyorCommit {
  target: BranchTarget
  message: string
  pushAfter: boolean
  paths?: string[]
  newFiles: string[]
}

/** A commit as its dialog shows it. */
export interface CommitDraft extends ConveyorCommit {
  /** Those that may be included, and `newFiles` those that the user has chosen. */
  selectableNewFiles: string[]
  hasTrackedChanges: boolean
  /** Why the last attempt came to nothing. */
  error: string | null
}

/** Without chosen paths a commit takes no new file. */
export const requestedSelection = ({
  paths,
  newFiles,
}: Pick<ConveyorCommit, 'paths' | 'newFiles'>): CommitSelectionRequest =>
  paths ? { paths, ...(newFiles.length > 0 && { newFiles }) } : {}

export async function commitConveyorChanges(
  commit: ConveyorCommit,
): Promise<{ status: GitConveyorStatus; isPushed: boolean }> {
  const { target, message, pushAfter } = commit
  assertWorkspace(target.workspaceId)
  const committed = await window.vellDesktop.git.commit(target, {
    message: message.trim(),
    ...requestedSelection(commit),
  })
  if (!pushAfter) return { status: committed, isPushed: false }
  try {
    const { branch } = target
    if (committed.branch !== branch) throw new Error(t('errors.git.branchChanged', { branch }))
    if (committed.dirtyTrackedFiles > 0) throw new Error(t('conveyor.errors.commitBeforePush'))
    const pushed = await pushConveyorBranch(target, committed, { isFollowUp: true })
    return { status: pushed ?? committed, isPushed: pushed !== null }
  } catch (error) {
    const detail = formatIpcError(error)
    throw new PushAfterCommitError(
      t('conveyor.errors.committedPushFailed', { sha: shortSha(committed), detail }),
    )
  }
}
