import './conveyor.css'
import {
  FolderGit2,
  GitBranch,
  GitCommitHorizontal,
  GitPullRequest,
  LoaderCircle,
  Upload,
  X,
} from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { TrustOffer } from '../trust-offer'
import { useShortcutRequest } from '../use-shortcut-request'
import { CommitDialog } from './commit-dialog'
import type { ActionKind } from './progress'
import { PullRequestDialog } from './pull-request-dialog'
import {
  type ConveyorSelection,
  commitButtons,
  committablePaths,
  gitPublishAction,
  pullRequestBlocker,
  selectionNewFiles,
} from './rules'
import { useConveyor } from './use-conveyor'

const GITHUB_WEB_ORIGIN = 'https://github.com'

export interface ConveyorActionsProps {
  workspaceId: string
  /** Controls of the host, between the branch and the buttons. */
  children?: ReactNode
  /** Without one, a commit takes what is staged, or else every change of a known file. */
  selection?: ConveyorSelection
  /** The host answers the key for commit and push. */
  shortcutActive?: boolean
  isVisible?: boolean
  /** The host has read the changes, and so offers no trust where only the status needs it. */
  offersTrust?: boolean
  /** After every action, whatever became of it. */
  onChanged: () => void
}

/** Commit, push and pull request of the active workspace. To be mounted anew for each. */
export function GitConveyorActions(props: ConveyorActionsProps) {
  const { children, selection, shortcutActive = false, isVisible = false } = props
  const { t } = useTranslation()
  const conveyor = useConveyor({ ...props, isVisible })
  const { status, entries, busy, notices, dialog } = conveyor

  // There may be a hundred thousand.
  const [committable, newFiles] = useMemo(
    () => [committablePaths(entries, selection), selectionNewFiles(entries, selection)],
    [entries, selection],
  )
  // What only a submodule can commit leaves the way free for a push.
  const isStuck = committable.length > 0 && status?.dirtyTrackedFiles === 0
  const publishAction = gitPublishAction(status, committable.length > 0 && !isStuck)
  const offered = commitButtons(publishAction, newFiles.length > 0)
  const canAct = busy === null && Boolean(status?.branch)
  const blocker = pullRequestBlocker(status, t)

  useShortcutRequest('commitPush', shortcutActive, () => {
    if (!dialog && canAct && offered.commitPush) conveyor.openCommit(true)
  })

  const detached = status && !status.branch ? t('errors.git.detachedHeadCommit') : null

  const icon = (kinds: ActionKind[], shown: ReactNode) =>
    busy && kinds.includes(busy) ? <LoaderCircle className="spinning" /> : shown
  const changed = selection?.files ?? status?.dirtyFiles ?? 0
  const branch = status?.branch ?? t('conveyor.detachedBranch')

  return (
    <div className="conveyor">
      <div className="conveyor-row">
        {status?.folder && (
          <span className="conveyor-branch muted small" title={branch}>
            <GitBranch />
            <span className="truncate">
              {changed > 0
                ? t('conveyor.branchStatusDirty', { branch, count: changed })
                : t('conveyor.branchStatusClean', { branch })}
            </span>
          </span>
        )}
        {children}
        {(offered.commit || isStuck) && (
          <button
            type="button"
            title={
              offered.commit
                ? (detached ?? t('conveyor.commitButtonTitle'))
                : t('errors.git.submoduleChanges', { paths: committable.join(', ') })
            }
            disabled={!canAct || !offered.commit}
            onClick={() => conveyor.openCommit(false)}
          >
            {icon(['commit'], <GitCommitHorizontal />)}
            {t('conveyor.commit')}
          </button>
        )}
        {offered.commitPush && (
          <button
            type="button"
            title={detached ?? t('conveyor.commitAndPushTitle')}
            disabled={!canAct}
            onClick={() => conveyor.openCommit(true)}
          >
            {icon(['commitPush'], <Upload />)}
            {t('conveyor.commitAndPush')}
          </button>
        )}
        {status && !offered.commitPush && publishAction !== null && (
          <button
            type="button"
            title={t(
              publishAction === 'pushBlocked'
                ? 'conveyor.errors.commitBeforePush'
                : 'conveyor.pushButtonTitle',
            )}
            disabled={!canAct || publishAction === 'pushBlocked'}
            onClick={() => conveyor.push(status)}
          >
            {icon(['push', 'commitPush'], <Upload />)}
            {t('conveyor.push')}
          </button>
        )}
        {status?.openPullRequest ? (
          <button
            type="button"
            title={t('conveyor.openPrButtonTitle', { number: status.openPullRequest.number })}
            onClick={() => openExternal(status.openPullRequest!.url)}
          >
            <GitPullRequest />
            {t('conveyor.openPrButtonLabel', { number: status.openPullRequest.number })}
          </button>
        ) : (
          <button
            type="button"
            title={blocker ?? t('conveyor.prButtonTitle')}
            disabled={busy !== null || blocker !== null}
            onClick={() => status && conveyor.openPullRequest(status)}
          >
            {icon(['pr'], <GitPullRequest />)}
            {t('conveyor.prButtonLabel')}
          </button>
        )}
        {status?.pullRequestRepo && (
          <IconButton
            title={t('conveyor.openRepositoryTitle')}
            onClick={() => openExternal(`${GITHUB_WEB_ORIGIN}/${status.pullRequestRepo}`)}
          >
            <FolderGit2 />
          </IconButton>
        )}
      </div>
      <Notice {...notices} />
      {props.offersTrust && status?.untrusted && (
        <TrustOffer folder={status.folder} reason={status.untrusted} />
      )}
      {dialog?.kind === 'commit' && (
        <CommitDialog
          draft={dialog}
          suggested={conveyor.suggested}
          onChange={(draft) => conveyor.editDialog({ kind: 'commit', ...draft })}
          onSubmit={() => conveyor.submitCommit(dialog)}
          onClose={conveyor.closeDialog}
        />
      )}
      {dialog?.kind === 'pr' && (
        <PullRequestDialog
          form={dialog}
          onChange={(form) => conveyor.editDialog({ kind: 'pr', ...form })}
          onSubmit={() => conveyor.submitPullRequest(dialog)}
          onClose={conveyor.closeDialog}
        />
      )}
    </div>
  )
}

function Notice({
  error,
  feedback,
  dismiss,
}: Pick<ReturnType<typeof useConveyor>['notices'], 'error' | 'feedback' | 'dismiss'>) {
  const { t } = useTranslation()
  if (error === null && !feedback) return null
  return (
    <div
      className={`notice small conveyor-notice ${error === null ? 'success' : 'error'}`}
      role={error === null ? 'status' : 'alert'}
    >
      <div className="git-notice-text">
        {error ?? feedback?.message}
        {feedback?.link && (
          <>
            {' '}
            <button
              type="button"
              className="link"
              title={t('conveyor.feedback.openLinkTitle')}
              onClick={() => openExternal(feedback.link!)}
            >
              {feedback.link}
            </button>
          </>
        )}
      </div>
      <IconButton title={t('common.dismiss')} onClick={dismiss}>
        <X />
      </IconButton>
    </div>
  )
}
