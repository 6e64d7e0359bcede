/*
 * Takes a folder's changed files through commit, push and pull request, with one dialog at a time
 * for the steps that need input. The submit functions and push hand their work to run, which marks
 * the folder busy in progressByFolder, takes the page-wide git lock, and leaves feedback or an
 * error under the folder. What was typed is kept as a draft per folder, so a failed attempt can be
 * opened again with it. An action may outlive the view that began it, so state needed at its end
 * is read from refs and not from the render that started it.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { cutText } from '../../../../shared/text/cut-text'
import type { GitConveyorStatus } from '../../../../shared/types/git'
import { formatIpcError } from '../../../failures'
import { t } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { withGitOperation } from '../git-lock'
import { tellFailureElsewhere } from '../tell-elsewhere'
import { refreshWorktreeViews } from '../worktree-refresh'
import { draftsOf, dropDraft, keepDrafts, PULL_REQUEST_BODY_TEMPLATE } from './drafts'
import {
  type ActionKind,
  dropOutcome,
  type Feedback,
  type Progress,
  progressByFolder,
} from './progress'
import type { PullRequestForm } from './pull-request-dialog'
import { type ConveyorSelection, commitContent } from './rules'
import {
  assertWorkspace,
  type CommitDraft,
  commitConveyorChanges,
  PushAfterCommitError,
  pushConveyorBranch,
  shortSha,
} from './steps'
import { useConveyorStatus } from './use-conveyor-status'
import { useNotices } from './use-notices'
import { commitScope, type SuggestedMessage } from './use-suggestion'

/** GitHub refuses a longer one. */
const MAX_TITLE_LENGTH = 256

/**
 * Each kind carries the target it was opened for, so a submit goes to that folder and branch even
 * if another folder is shown by then.
 */
type Dialog = ({ kind: 'commit' } & CommitDraft) | ({ kind: 'pr' } & PullRequestForm)

interface ConveyorOptions {
  workspaceId: string
  /**
   * Without it a commit has no paths of its own; with an empty list of paths openCommit does
   * nothing.
   */
  selection?: ConveyorSelection
  isVisible: boolean
  /**
   * Called when an action ends while its folder is still watched, after a failure as well as a
   * success.
   */
  onChanged: () => void
}

/** The way from changed files to a pull request: what can be done now, and doing it. */
export function useConveyor({ workspaceId, selection, isVisible, onChanged }: ConveyorOptions) {
  const {
    folder: shownFolder,
    status,
    entries,
    latest,
    refresh,
    statusError,
    tellError,
    dismissError,
  } = useConveyorStatus(workspaceId, isVisible)
  const notices = useNotices(shownFolder, isVisible, statusError, dismissError)
  // Belongs to the shown folder: an action under way in another folder does not make this one
  // busy.
  const busy = progressByFolder.useValue(shownFolder)?.busy ?? null
  // A ref, because run asks for it after its awaits. The cleanup sets it to false on unmount too,
  // so an action that ends later knows that nobody sees this view.
  const isOnScreen = useRef(false)
  useEffect(() => {
    isOnScreen.current = isVisible
    return () => {
      isOnScreen.current = false
    }
  }, [isVisible])
  const [openDialog, setDialog] = useState<Dialog | null>(null)
  // Content is worked out again only while the status is of the dialog's own folder; otherwise the
  // dialog keeps what it was opened with.
  const dialog = useMemo(() => {
    if (openDialog?.kind !== 'commit' || status?.folder !== openDialog.target.folder) {
      return openDialog
    }
    // The files it was opened with may be known only now, or have been staged meanwhile.
    return { ...openDialog, ...commitContent(entries, openDialog.paths, openDialog.newFiles) }
  }, [openDialog, status, entries])
  const suggested = useRef<SuggestedMessage | null>(null)
  // Kept up to date after each render, since run may call openCommit for a retry long after the
  // render whose closure it holds.
  const shownSelection = useRef(selection)
  useLayoutEffect(() => {
    shownSelection.current = selection
  })

  /** Runs to its end whatever becomes of this view, and leaves its outcome with the folder. */
  async function run<Result>(
    folder: string,
    busy: ActionKind,
    action: () => Promise<Result>,
    describe: (result: Result) => Feedback | undefined,
    offerRetry?: (text: string, error: unknown) => void,
  ): Promise<void> {
    // A second action in the same folder is dropped without a word. One in another folder gets
    // past this line, but withGitOperation rejects it while the lock is held, and that becomes the
    // error of its own folder.
    if (progressByFolder.get(folder)?.busy) return
    progressByFolder.set(folder, { busy })
    tellError({ type: 'succeeded' })
    let outcome: Progress
    // Put off until the outcome is stored: openCommit drops the outcome of the folder because the
    // dialog shows the error itself, and a later set would bring the notice back.
    let afterwards = () => {}
    try {
      // describe runs inside the try as well, so an error thrown there ends as a failed action and
      // does not leave the folder busy.
      outcome = { feedback: describe(await withGitOperation(action)) }
    } catch (error) {
      const text = formatIpcError(error)
      outcome = { error: text }
      afterwards = () => offerRetry?.(text, error)
    }
    // Asked anew each time, as the user may switch folder or hide the pane during the refresh.
    const isWatched = () => isOnScreen.current && latest.current.folder === folder
    if (isWatched()) await refresh()
    // Replaces the whole entry, which also ends busy. As this comes after the refresh, the folder
    // stays busy until the new status has been asked for.
    progressByFolder.set(folder, { ...outcome, wasMissed: !isWatched() || document.hidden })
    if (isWatched()) {
      afterwards()
      onChanged()
    } else {
      // No dialog is offered again here; the text typed is still in the drafts and the error stays
      // with the folder.
      refreshWorktreeViews()
      if (outcome.error) tellFailureElsewhere('conveyor.errors.failedElsewhere', workspaceId)
    }
  }

  /** With what is shown now, and the message of an attempt that failed. */
  function openCommit(pushAfter: boolean, failed?: { error: string; newFiles: string[] }): void {
    const shown = shownSelection.current
    const { status: now, entries: known } = latest.current
    const folder = shown?.folder ?? now?.folder
    // There must be a folder and a branch to commit to. With no selection at all the last test is
    // undefined === 0, which is false, so the commit goes on without paths.
    if (!folder || !now?.branch || shown?.paths.length === 0) return
    // The dialog tells of a failure from here on.
    dropOutcome(folder)
    const paths = shown && [...shown.paths]
    const content = {
      target: { workspaceId, folder, branch: now.branch },
      ...(paths && { paths }),
      ...commitContent(known, paths, failed?.newFiles ?? []),
    }
    // An earlier suggestion is filled in only for the same changes, and a kept draft goes before
    // it.
    const isSuggested = suggested.current?.scope === commitScope(content)
    setDialog({
      kind: 'commit',
      ...content,
      message: draftsOf(folder).message ?? (isSuggested ? suggested.current!.message : ''),
      pushAfter,
      error: failed?.error ?? null,
    })
  }

  function submitCommit(draft: CommitDraft): void {
    setDialog(null)
    // The suggestion goes, so the draft kept below is what fills the message in if openCommit runs
    // again after a failure.
    suggested.current = null
    const { folder } = draft.target
    keepDrafts(folder, { message: draft.message })
    void run(
      folder,
      draft.pushAfter ? 'commitPush' : 'commit',
      () =>
        commitConveyorChanges(draft).catch((error) => {
          // The commit itself was made and only the push failed, so its message is used up.
          if (error instanceof PushAfterCommitError) dropDraft(folder, 'message', draft.message)
          throw error
        }),
      ({ status: after, isPushed }) => {
        dropDraft(folder, 'message', draft.message)
        const sha = shortSha(after)
        const key = isPushed
          ? 'conveyor.feedback.committedAndPushed'
          : 'conveyor.feedback.committed'
        return { message: t(key, { sha }), link: null }
      },
      (text, error) => {
        // Opening the dialog again would ask for a commit that already exists; the error remains
        // as a notice instead.
        if (error instanceof PushAfterCommitError) return
        openCommit(draft.pushAfter, { error: text, newFiles: draft.newFiles })
      },
    )
  }

  function push(before: GitConveyorStatus): void {
    const { folder, branch } = before
    if (!branch) return
    const target = { workspaceId, folder, branch }
    void run(
      folder,
      'push',
      () => pushConveyorBranch(target, before),
      (after) => {
        // No result means no notice. Otherwise an ahead of 3 tells of 3 pushed commits, and 0 only
        // of the pushed branch.
        if (!after) return undefined
        const count = after.ahead
        const message =
          count > 0
            ? t('conveyor.feedback.pushedCommits', { count })
            : t('conveyor.feedback.branchPushed')
        return { message, link: null }
      },
    )
  }

  function openPullRequest(now: GitConveyorStatus): void {
    const { folder, branch } = now
    if (!branch) return
    dropOutcome(folder)
    const target = { workspaceId, folder, branch }
    // A draft written for another branch is passed over, and the form starts from the last commit
    // message, or the branch name if there is none.
    const written = draftsOf(folder).pullRequest
    const draft =
      written?.branch === branch
        ? written
        : {
            branch,
            title: cutText(now.lastCommitMessage ?? branch, MAX_TITLE_LENGTH),
            body: PULL_REQUEST_BODY_TEMPLATE,
            base: now.baseBranch ?? '',
          }
    setDialog({ kind: 'pr', target, ...draft, error: null })
  }

  function submitPullRequest({ target, branch, title, body, base }: PullRequestForm): void {
    setDialog(null)
    const sent = { branch, title, body, base }
    keepDrafts(target.folder, { pullRequest: sent })
    void run(
      target.folder,
      'pr',
      () => {
        // Inside the action, so that a throw is caught by run and shown like any other failure.
        assertWorkspace(workspaceId)
        return window.vellDesktop.git.createPullRequest(target, {
          title: title.trim(),
          body: body.trim(),
          ...(base.trim() && { base: base.trim() }),
        })
      },
      ({ url }) => {
        // Dropped only on success. After a failure the draft stays, and the dialog comes back with
        // the same fields if the folder is still watched.
        dropDraft(target.folder, 'pullRequest', sent)
        if (url) openExternal(url)
        return { message: t('conveyor.feedback.prCreated'), link: url }
      },
      (error) => setDialog({ kind: 'pr', target, branch, title, body, base, error }),
    )
  }

  /** The dialog goes with its project or pane; what was written in it waits for the next one. */
  function editDialog(edited: Dialog): void {
    setDialog(edited)
    const { folder } = edited.target
    if (edited.kind === 'commit') {
      const { message } = edited
      // A suggestion left as it came is not kept as a draft, or it would fill the message in for
      // other changes too.
      const isWritten = message !== '' && message !== suggested.current?.message
      keepDrafts(folder, { message: isWritten ? message : undefined })
    } else {
      const { branch, title, body, base } = edited
      keepDrafts(folder, { pullRequest: { branch, title, body, base } })
    }
  }

  function closeDialog(): void {
    setDialog(null)
    if (!dialog) return
    const isCommit = dialog.kind === 'commit'
    // Closing gives up what was written, unlike a view that goes away with its dialog open.
    keepDrafts(dialog.target.folder, isCommit ? { message: undefined } : { pullRequest: undefined })
  }

  return {
    status,
    entries,
    busy,
    notices,
    dialog,
    suggested,
    editDialog,
    closeDialog,
    openCommit,
    submitCommit,
    push,
    openPullRequest,
    submitPullRequest,
  }
}
