import type {
  CommitSelectionRequest,
  GitConveyorStatus,
  GitTarget,
} from '../../../../shared/types/git'
import { formatIpcError } from '../../../failures'
import { t } from '../../../i18n'
import { useAppStore } from '../../../store'

const DEFAULT_GIT_REMOTE = 'origin'
const SHORT_SHA_CHARS = 8

export const shortSha = ({ head }: GitConveyorStatus): string => head.slice(0, SHORT_SHA_CHARS)

export function assertWorkspace(workspaceId: string): void {
  if (useAppStore.getState().activeWorkspace?.id !== workspaceId) {
    throw new Error(t('conveyor.errors.workspaceChanged'))
  }
}

function confirmPush({ branch, pushRemote, upstreamBranch }: GitConveyorStatus): Promise<boolean> {
  const target = upstreamBranch
    ? `${pushRemote ?? t('conveyor.pushConfirm.remoteFallback')}/${upstreamBranch}`
    : `${pushRemote ?? DEFAULT_GIT_REMOTE}/${branch ?? t('conveyor.pushConfirm.branchNameFallback')}`
  return useAppStore.getState().requestConfirm({
    title: t('conveyor.pushConfirm.title'),
    message: t('conveyor.pushConfirm.message', {
      branch: branch ?? t('conveyor.pushConfirm.currentBranchFallback'),
      target,
    }),
    confirmLabel: t('conveyor.push'),
    cancelLabel: t('common.cancel'),
    danger: true,
  })
}

/** Null when the user doesn't want it after all. */
export async function pushConveyorBranch(
  target: GitTarget,
  status: GitConveyorStatus,
): Promise<GitConveyorStatus | null> {
  assertWorkspace(target.workspaceId)
  if (!(await confirmPush(status))) return null
  // The question may have stood there for long.
  assertWorkspace(target.workspaceId)
  return window.vellDesktop.git.push(target)
}

/** The commit was made: whoever asked for it must not ask again. */
export class PushAfterCommitError extends Error {}

export interface ConveyorCommit {
  target: GitTarget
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
    if (committed.dirtyTrackedFiles > 0) throw new Error(t('conveyor.errors.commitBeforePush'))
    const pushed = await pushConveyorBranch(target, committed)
    return { status: pushed ?? committed, isPushed: pushed !== null }
  } catch (error) {
    const detail = formatIpcError(error)
    throw new PushAfterCommitError(
      t('conveyor.errors.committedPushFailed', { sha: shortSha(committed), detail }),
    )
  }
}
