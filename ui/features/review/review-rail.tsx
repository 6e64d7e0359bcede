/*
 * Shows the permission mode, the waiting prompts, the changed files and the agent's state beside
 * or within the chat. Most of it is read straight from the store; the changed files are read per
 * workspace by useChanges, which loads at once, polls and listens for worktree refreshes. A failed
 * read takes the place of the list, and the next good one brings the list back.
 */
import './review-rail.css'
import { CircleCheck, GitCompare, ShieldCheck, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { GitStatusMap } from '../../../shared/types/files'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import type { AppStore } from '../../store/store'
import { ComposerPermissionMenu } from '../composer/pickers/permission-menu'
import {
  DEFAULT_PERMISSION_MODE,
  getPermissionModeDescription,
} from '../composer/pickers/permission-modes'
import { ChangedFileRows, MAX_CHANGED_FILE_ROWS } from '../files/changed-file-rows'
import { readWorkspaceChanges, selectWorkspaceKey } from '../files/workspace-changes'
import { TrustOfferOr } from '../git/trust-offer'
import { subscribeWorktreeRefresh } from '../git/worktree-refresh'

/**
 * The time between two reads while nothing else asks for one.
 */
const STATUS_POLL_MS = 5000

/** What the user looks at before the agent's changes go on, in a column or a row of the chat. */
export function ReviewRail({ placement }: { placement: 'beside' | 'stacked' }) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  // Undefined until the settings are there. The menu receives it as it is, while the description
  // below falls back to the default mode.
  const mode = useAppStore((state) => state.settings?.permissionMode)
  const isStreaming = useAppStore((state) => state.isStreaming)
  const workspaceKey = useAppStore(selectWorkspaceKey)
  // Taken without subscribing, since an action needs no new render.
  const { setPermissionMode } = useAppStore.getState()
  const rail = useRef<HTMLElement>(null)
  useComposerFocusAfter(rail)

  return (
    <aside
      ref={rail}
      className={`review-rail review-rail-${placement}`}
      style={{ gridArea: 'review' }}
      aria-label={t('review.heading')}
    >
      <header>
        <h2 className="review-heading">
          <ShieldCheck />
          {t('review.heading')}
        </h2>
        <p className="muted small">{t('review.subtitle', { agent })}</p>
      </header>
      <Section heading={t('review.permissionsHeading')}>
        <ComposerPermissionMenu explains value={mode} onChange={setPermissionMode} />
        <p className="muted small">
          {getPermissionModeDescription(t, mode ?? DEFAULT_PERMISSION_MODE, agent)}
        </p>
      </Section>
      <PendingApprovals />
      <ChangedFiles key={workspaceKey} workspaceKey={workspaceKey} />
      <Section heading={t('review.sessionStatusHeading')}>
        <p className="small">
          {t(isStreaming ? 'review.sessionStatus.working' : 'review.sessionStatus.idle', { agent })}
        </p>
      </Section>
    </aside>
  )
}

function Section({
  heading,
  count,
  children,
}: {
  heading: string
  /**
   * Zero still shows a badge; only undefined leaves it out.
   */
  count?: number
  children: ReactNode
}) {
  return (
    <section>
      <h3 className="muted small">
        {heading}
        {count !== undefined && <span className="badge">{count}</span>}
      </h3>
      {children}
    </section>
  )
}

/**
 * True while a request is open or the active workspace has prompts counted as pending. A workspace
 * without an entry counts as 0.
 */
const isApprovalOpen = ({ extensionUiRequest, pendingPromptCounts, activeWorkspace }: AppStore) =>
  extensionUiRequest !== null || (pendingPromptCounts[activeWorkspace?.id ?? ''] ?? 0) > 0

function PendingApprovals() {
  const { t } = useTranslation()
  // Adds both queues: 2 steering messages and 1 follow-up show 3.
  const count = useAppStore((state) => state.pendingSteering.length + state.pendingFollowUp.length)
  // An open request is not part of the count. It only holds back the line saying that nothing is
  // pending, so with an empty queue and an open request neither line appears.
  const isAsked = useAppStore(isApprovalOpen)
  return (
    <Section heading={t('review.pendingApprovalsHeading')} count={count}>
      {count > 0 && (
        <p className="small review-line warning">
          <TriangleAlert />
          {t('review.pendingApprovals.queued', { count })}
        </p>
      )}
      {count === 0 && !isAsked && (
        <p className="small review-line success">
          <CircleCheck />
          {t('review.pendingApprovals.none')}
        </p>
      )}
    </Section>
  )
}

/**
 * The parent passes workspaceKey as the React key too, so another workspace mounts this anew and
 * the old workspace's files are not shown under it.
 */
function ChangedFiles({ workspaceKey }: { workspaceKey: string | null }) {
  const { t } = useTranslation()
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const { changes, error } = useChanges(workspaceKey)
  // Is 0 while the changes are still unknown as well, so code that depends on it has to check
  // changes first.
  const count = Object.keys(changes ?? {}).length
  // How many files the rows leave out. It is zero or negative when all of them fit, hence the
  // check for more than 0 below.
  const unlisted = count - MAX_CHANGED_FILE_ROWS
  const openDiff = () => useAppStore.getState().setCurrentView('diff')

  function renderFiles() {
    // Comes before the check for missing changes, because a failed read leaves changes undefined
    // too and would otherwise show nothing at all.
    if (error !== null) {
      return (
        <TrustOfferOr workspaceId={workspaceId} error={error}>
          <p className="small review-line warning" title={error}>
            <TriangleAlert />
            {t('review.gitStatusUnavailable')}
          </p>
        </TrustOfferOr>
      )
    }
    // Not read yet: shows neither a list nor the claim that there are no changes. The heading has
    // no badge for the same reason.
    if (!changes) return null
    if (count === 0) {
      return <p className="muted small">{t('common.noWorkingTreeChanges')}</p>
    }
    return (
      <div className="review-files">
        <ChangedFileRows changes={changes} onOpen={openDiff} />
        {unlisted > 0 && (
          <p className="muted small">{t('common.moreCount', { count: unlisted })}</p>
        )}
      </div>
    )
  }

  return (
    <Section heading={t('common.changedFilesHeading')} count={changes && count}>
      {renderFiles()}
      <button type="button" className="review-open" onClick={openDiff}>
        <GitCompare />
        <span>
          {t('review.openDiffButton')}
          <span className="muted small">{t('review.openDiffHint')}</span>
        </span>
      </button>
    </Section>
  )
}

/**
 * The state before the first reply, and the base for each later one.
 */
const UNKNOWN: { changes?: GitStatusMap; error: string | null } = { error: null }

/** Also looks at once when the conversation goes on: then the agent may have changed something. */
function useChanges(workspaceKey: string | null) {
  const messageCount = useAppStore((state) => state.messages.length)
  const isStreaming = useAppStore((state) => state.isStreaming)
  const [state, setState] = useState(UNKNOWN)

  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    // Without a workspace nothing is read or polled, and the state stays as it is.
    if (workspaceKey === null) return
    let isWanted = true
    const show = (news: Partial<typeof UNKNOWN>) => {
      // Starting from UNKNOWN makes each result replace the last one whole: new changes clear an
      // old error, and an error drops the old changes. Replies that arrive after the cleanup are
      // ignored.
      if (isWanted) setState({ ...UNKNOWN, ...news })
    }
    const load = () =>
      readWorkspaceChanges(workspaceKey).then(
        (changes) => show({ changes }),
        (error: unknown) => show({ error: formatIpcError(error) }),
      )
    void load()
    // Each new message and each start or end of streaming runs the effect again, which restarts
    // this interval. The state is kept meanwhile, so the list does not flicker between reads.
    const poll = setInterval(load, STATUS_POLL_MS)
    const unsubscribe = subscribeWorktreeRefresh(load, false)
    return () => {
      // A read under way cannot be stopped, so its reply is only marked as unwanted. Without this,
      // a slow reply for the old effect could overwrite newer changes.
      isWanted = false
      unsubscribe()
      clearInterval(poll)
    }
  }, [workspaceKey, messageCount, isStreaming])

  return state
}
