import { isBusy, isWorking } from '../../../shared/agent/activity'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { formatIpcError, inBackground } from '../../failures'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { returnQueuedFor } from '../prompts/send-queue'
import { chatInFront } from '../sessions/switch'
import { leaveChat } from '../shown/leave-chat'
import { scheduleSessionListRefresh } from '../shown/list'
import { arriveAtSession, beginNavigation, whileMainMoves } from '../shown/navigation'
import { agentOfNewRuntime } from '../shown/runtime-state'
import { createStaleGuard } from '../stale-guard'
import type { AppStore, GetStore, SetStore } from '../store'

export interface ActivationOptions {
  /** The caller switches to a session right after. */
  awaitingSession?: boolean
  /** Shows the chat, whichever view is open. */
  inChat?: boolean
  skipDirtyConfirm?: boolean
  /** Takes the words for a failure in place of the chat, which a dialog may cover. */
  onFailure?: (text: string) => void
}

/** The agent of a workspace that is entered, and the file beside its chat. */
const NOTHING_OPEN = {
  previewTarget: null,
  editorDirty: false,
  vellPid: null,
  vellError: null,
  newSessionStartSuppressed: false,
}

/** Fast clicks ask for the next one, or the same again, before any is shown. */
const requests = createStaleGuard()

export async function showWorkspace(
  set: SetStore,
  get: GetStore,
  id: string,
  {
    awaitingSession = false,
    inChat = awaitingSession,
    skipDirtyConfirm = false,
    onFailure = (text) => addFailure(get, text),
  }: ActivationOptions = {},
): Promise<boolean> {
  const { activeWorkspace, awaitedWorkspaceId } = get()
  const inFront = inChat ? chatInFront : { workflowPanelOpen: false }
  if (activeWorkspace?.id === id && awaitedWorkspaceId === null) {
    set(inFront)
    return true
  }
  if (!skipDirtyConfirm && !(await get().confirmDiscardEditorChanges())) return false
  const isLatest = requests.begin()
  set({ awaitedWorkspaceId: id, ...inFront })
  try {
    const workspace = await whileMainMoves(window.vellDesktop.workspace.setActive(id))
    get().setPermissionRulesDraft('workspace', null)
    beginNavigation()
    arriveAtSession()
    const { workspaces } = get()
    const place = workspaces.findIndex((known) => known.id === id)
    const live = liveRuntime(get(), id)
    leaveChat(set, {
      workspaces: place < 0 ? [...workspaces, workspace] : workspaces.with(place, workspace),
      activeWorkspace: workspace,
      ...(isLatest() && { awaitedWorkspaceId: null }),
      ...NOTHING_OPEN,
      vellStatus: live ? agentOfNewRuntime(live).vellStatus : 'stopped',
      sessionLoading: live !== undefined || awaitingSession,
    })
    inBackground(window.vellDesktop.ui.flushPendingPrompts(id))
    scheduleSessionListRefresh(get)
    if (awaitingSession) return true
    if (live) joinLiveSession(set, get, live)
    else void get().openLastSession()
    return true
  } catch (error) {
    // First, while the composer still stands there: on leaving it saves its text over any other.
    if (isLatest() || get().awaitedWorkspaceId !== id) returnQueuedFor(get, id)
    if (isLatest()) set({ awaitedWorkspaceId: null })
    onFailure(t('store.messages.switchWorkspaceError', { detail: formatIpcError(error) }))
    return false
  }
}

/** The workspace's session in main, if its agent runs or still starts with a task. */
function liveRuntime({ sessionRuntimes }: AppStore, workspaceId: string) {
  return Object.values(sessionRuntimes).find(
    (runtime) =>
      runtime.workspaceId === workspaceId &&
      runtime.active &&
      (runtime.status === 'running' || isWorking(runtime)),
  )
}

function joinLiveSession(set: SetStore, get: GetStore, runtime: SessionRuntimeInfo): void {
  set(agentOfNewRuntime(runtime))
  void get().reloadActiveSession({ refreshList: false })
  if (isBusy(runtime)) set({ isStreaming: true, reattachedMidTurn: true })
  // Main may have started this agent by itself, before the user was here.
  void get().maybeWarnWorkspacePermissionRules()
}

/** Follows main where it changed the active workspace by itself. */
export async function adoptMainSideActivation(
  set: SetStore,
  get: GetStore,
  previousId: string | null,
): Promise<void> {
  const { activeWorkspace } = get()
  // Sessions may stand under another project now.
  scheduleSessionListRefresh(get)
  if ((activeWorkspace?.id ?? null) === previousId) return
  beginNavigation()
  arriveAtSession()
  get().setPermissionRulesDraft('workspace', null)
  leaveChat(set, {
    ...NOTHING_OPEN,
    activeSessionRuntimeId: null,
    timelineEvents: [],
    vellStatus: 'stopped',
    vellStartupPhase: null,
    sessionLoading: false,
  })
  if (!activeWorkspace) return
  inBackground(window.vellDesktop.ui.flushPendingPrompts(activeWorkspace.id))
  if (previousId === null) return
  const isOpened = await get().openLastSession()
  if (!isOpened && get().activeWorkspace?.id === activeWorkspace.id) await get().startVell()
}
