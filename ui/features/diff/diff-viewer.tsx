/*
 * Shows the changes of the active workspace with their filters, git actions and discards. useDiff
 * loads the staged or working changes, useShownFiles may narrow them to those of the session, and
 * the resulting list feeds the file count, the selection for a commit, the discard of all and the
 * body alike. A discard or a git action ends in a refresh of the same diff. The filter lives in
 * the outer component, while the rest of the state belongs to one workspace.
 */
import './diff-viewer.css'
import {
  GitCompare,
  LoaderCircle,
  MessageSquareText,
  RefreshCw,
  TriangleAlert,
  Undo2,
  X,
} from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { baseName } from '../../../shared/paths'
import { showChat } from '../../commands/moves'
import { openFilePreview } from '../../commands/open-file-preview'
import { IconButton } from '../../controls/icon-button'
import { useAction } from '../../controls/use-action'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { useGlobalWorkflowOpen } from '../../store/views/visibility'
import { GitConveyorActions } from '../git/conveyor/conveyor-actions'
import { TrustOfferOr } from '../git/trust-offer'
import { useShortcutRequest } from '../git/use-shortcut-request'
import { DiffFileList } from './diff-file-list'
import { type DiffFile, diffCommitSelection } from './diff-files'
import { joinWorkspacePath, openableDiffPath } from './diff-paths'
import { discardDiffFiles } from './discard'
import { filterSessionDiffFiles } from './session-filter'
import { type LoadedDiff, useDiff } from './use-diff'
import { useSessionToolCalls } from './use-session-tool-calls'

/** The changes of the active workspace, beside the chat or, without `onClose`, as a view. */
export function DiffViewer({ onClose }: { onClose?: () => void }) {
  // Used as the key below, so a change of workspace mounts WorkspaceDiff anew: expanded files and
  // a discard error are dropped, while the filter, held here, carries over.
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const [filter, setFilter] = useState<DiffFilter>({ isStaged: false, isSessionOnly: false })
  return (
    <WorkspaceDiff
      key={workspaceId}
      workspaceId={workspaceId}
      filter={filter}
      setFilter={setFilter}
      onClose={onClose}
    />
  )
}

interface DiffFilter {
  isStaged: boolean
  isSessionOnly: boolean
}

function WorkspaceDiff({
  workspaceId,
  filter,
  setFilter,
  onClose,
}: {
  workspaceId: string | undefined
  filter: DiffFilter
  setFilter: (filter: DiffFilter) => void
  onClose: (() => void) | undefined
}) {
  const { t } = useTranslation()
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  const isVisible = useIsVisible(onClose !== undefined)
  const { isStaged, isSessionOnly } = filter
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  const diff = useDiff(workspaceId, isStaged, isVisible)
  const files = useShownFiles(diff, isSessionOnly)
  const { isBusy: isDiscarding, error: discardError, act } = useAction()

  // The target is fixed before anything is awaited, so it stays the folder that the files were
  // shown for. The diff is read again only if discardDiffFiles reports that it went ahead.
  function discard(discarded: readonly DiffFile[]): void {
    if (!workspaceId) return
    const target = { workspaceId, folder: diff.folder }
    act(async () => {
      if (await discardDiffFiles(target, discarded, diff.gitPrefix)) await diff.refresh()
    })
  }

  // The key has opened the view: it starts with what this chat has changed.
  useShortcutRequest('review', isVisible, () => setFilter({ isStaged: false, isSessionOnly: true }))

  // Of the staged changes a commit takes exactly those, unless only some are shown.
  const selection = useMemo(
    () =>
      isStaged && !isSessionOnly
        ? undefined
        : { folder: diff.folder, ...diffCommitSelection(files) },
    [files, diff.folder, isStaged, isSessionOnly],
  )

  // Loaded and without an error. Until then there is no file count, the shortcut is off and the
  // git actions offer no trust, which the error message in the body can do instead.
  const isRead = !diff.isLoading && diff.error === null
  const workingOnly = isStaged ? t('diff.discard.workingOnly') : null
  // An empty list has to be ruled out separately, because every() is true for it. A single file
  // that can't be discarded blocks the button for all of them, though the others can still be
  // taken back one by one.
  const canDiscardAll =
    !diff.isLoading &&
    !isDiscarding &&
    !isStaged &&
    files.length > 0 &&
    files.every(({ canDiscard }) => canDiscard)
  // Staged changes come first, as their reason holds for every file. Otherwise an unsupported file
  // gets its own reason, an empty string disables the button while a discard is running, and null
  // is the one answer that leaves it enabled.
  const discardProblemOf = ({ canDiscard }: DiffFile) =>
    workingOnly ?? (canDiscard ? (isDiscarding ? '' : null) : t('diff.discard.unsupported'))

  // The order matters, as each case relies on those before it having been ruled out. An error
  // hides files that may still be there, and the hint that all is staged comes before the one on
  // the session filter, so it shows even with that filter on.
  function renderBody() {
    if (diff.isLoading) return <LoaderCircle className="diff-loading spinning" />
    if (diff.error !== null) {
      return (
        <TrustOfferOr workspaceId={workspaceId} error={diff.error}>
          <Message icon={<TriangleAlert />} title={t('diff.loadErrorTitle')} text={diff.error}>
            <button type="button" onClick={diff.reload}>
              {t('common.retry')}
            </button>
          </Message>
        </TrustOfferOr>
      )
    }
    if (files.length > 0) {
      return (
        <DiffFileList
          files={files}
          expanded={expanded}
          onExpand={setExpanded}
          discardProblemOf={discardProblemOf}
          onDiscard={(file) => discard([file])}
          openerOf={(file) => openerOf(file, diff)}
        />
      )
    }
    if (diff.isAllStaged) {
      return (
        <Message title={t('diff.allStaged')}>
          <button type="button" onClick={() => setFilter({ ...filter, isStaged: true })}>
            {t('diff.stagedToggle')}
          </button>
        </Message>
      )
    }
    if (isSessionOnly) {
      return (
        <Message
          title={t('diff.sessionFilter.noMatches')}
          text={t('diff.sessionFilter.description')}
        />
      )
    }
    const text = t(isStaged ? 'diff.noStagedChanges' : 'diff.workingTreeClean')
    return <Message title={t('diff.noChanges')} text={text} />
  }

  // Beside the chat the panel is a part of another page, so its heading ranks one level lower.
  const Heading = onClose ? 'h2' : 'h1'
  return (
    <section className="diff-viewer" aria-label={t('diff.heading')}>
      <header>
        <GitCompare />
        <Heading className="truncate">{t('diff.heading')}</Heading>
        {isRead && <span className="badge">{t('diff.fileCount', { count: files.length })}</span>}
        <IconButton
          title={t('diff.sessionFilter.description')}
          label={t('diff.sessionFilter.label')}
          aria-pressed={isSessionOnly}
          onClick={() => setFilter({ ...filter, isSessionOnly: !isSessionOnly })}
        >
          <MessageSquareText />
        </IconButton>
        <button
          type="button"
          className="quiet"
          onClick={() => setFilter({ ...filter, isStaged: !isStaged })}
        >
          {t(isStaged ? 'diff.stagedToggle' : 'diff.workingToggle')}
        </button>
        <IconButton title={t('diff.refreshAriaLabel')} onClick={diff.reload}>
          <RefreshCw />
        </IconButton>
        <IconButton
          title={t('diff.closeAriaLabel')}
          onClick={onClose ?? (() => setCurrentView('chat'))}
        >
          <X />
        </IconButton>
      </header>
      {workspaceId && (
        <GitConveyorActions
          workspaceId={workspaceId}
          selection={selection}
          shortcutActive={isVisible && isRead}
          offersTrust={isRead}
          isVisible={isVisible}
          onChanged={diff.refresh}
        >
          <button
            type="button"
            className="quiet"
            title={workingOnly ?? t('diff.discard.all')}
            aria-label={`${t('diff.discard.confirm')}: ${t('diff.discard.all')}`}
            disabled={!canDiscardAll}
            onClick={() => discard(files)}
          >
            {isDiscarding ? <LoaderCircle className="spinning" /> : <Undo2 />}
            {t('diff.discard.confirm')}
          </button>
        </GitConveyorActions>
      )}
      {discardError !== null && (
        <p className="notice error small" role="alert">
          {discardError}
        </p>
      )}
      {renderBody()}
    </section>
  )
}

/** Behind another view it neither listens to the disk nor answers keys. */
function useIsVisible(isBesideChat: boolean): boolean {
  const view = useAppStore((state) => state.currentView)
  // An open global workflow covers both places. Otherwise the panel beside the chat counts as
  // visible in the view "chat", and the standalone one in the view "diff".
  const isCovered = useGlobalWorkflowOpen()
  return !isCovered && view === (isBesideChat ? 'chat' : 'diff')
}

/**
 * With the session filter on but no workspace path, the answer is an empty list rather than all
 * files, since the tool calls can't be matched to paths. The hook for the tool calls runs on every
 * render, as hooks must, and gets the flag as its argument.
 */
function useShownFiles({ files, folder, gitPrefix }: LoadedDiff, isSessionOnly: boolean) {
  const workspacePath = useAppStore((state) => state.activeWorkspace?.path)
  const messages = useSessionToolCalls(isSessionOnly)
  return useMemo(() => {
    if (!isSessionOnly) return files
    if (!workspacePath) return []
    return filterSessionDiffFiles(files, messages, { workspacePath, folder, gitPrefix })
  }, [files, messages, folder, gitPrefix, workspacePath, isSessionOnly])
}

/**
 * Null for a deleted file, for one whose names can't be read and for one outside the workspace's
 * folder; the entry then has no button to open it. With the prefix "app/", "app/src/a.ts" becomes
 * "src/a.ts", which is joined to the folder of the diff.
 */
function openerOf(file: DiffFile, { folder, gitPrefix }: LoadedDiff): (() => void) | null {
  const relativePath = openableDiffPath(file, gitPrefix)
  if (relativePath === null) return null
  const path = joinWorkspacePath(folder, relativePath)
  const open = async () => {
    // The file stands beside the chat, so that must be on screen too.
    if (await openFilePreview({ name: baseName(relativePath), path, relativePath })) {
      showChat(useAppStore.getState())
    }
  }
  // A click handler can't wait for the promise, so it is handed to inBackground instead of being
  // left without an owner.
  return () => inBackground(open())
}

/**
 * Fills the body when there are no files to list. The children hold the button that leads out of
 * the state, such as a retry.
 */
function Message({
  icon,
  title,
  text,
  children,
}: {
  icon?: ReactNode
  title: string
  text?: string
  children?: ReactNode
}) {
  return (
    <div className="diff-message">
      {icon}
      <strong>{title}</strong>
      {text && <span className="muted small">{text}</span>}
      {children}
    </div>
  )
}
