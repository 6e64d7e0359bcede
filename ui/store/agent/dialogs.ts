import type {
  AskUserRequest,
  ExtensionUiRequest,
  PendingPromptCounts,
} from '../../../shared/types/agent'
import type { WorkspaceActivityMap } from '../../../shared/types/workspace'
import { inBackground } from '../../failures'
import { t } from '../../i18n'
import type { GetStore, Slice } from '../store'
import { returnAnswer, takeAnswer } from './unsent-answers'

/** What agents and their extensions ask and tell the user. */
export interface AgentUiSlice {
  /** The dialog that holds up its agent until it is answered. */
  extensionUiRequest: ExtensionUiRequest | null
  extensionNotify: ExtensionUiRequest | null
  extensionStatuses: Record<string, string>
  pendingPromptCounts: PendingPromptCounts
  workspaceActivity: WorkspaceActivityMap
  /** Oldest first. */
  askUserRequests: AskUserRequest[]
  /** When the recommended answer of a question is taken; null once the user has touched it. */
  askUserDeadlines: Record<string, number | null>
  respondExtensionUi: (id: string, response: { value?: unknown; confirmed?: boolean }) => void
  dismissExtensionUi: () => void
  dismissExtensionNotify: () => void
  /** For a failure that comes when the view which would have told it is gone. */
  notifyFailure: (message: string) => void
  handlePendingPromptCounts: (counts: PendingPromptCounts) => void
  handleWorkspaceActivity: (activity: WorkspaceActivityMap) => void
  /** At start: what main has held back for us, shown again. */
  recoverPendingPrompts: () => Promise<void>
  setAskUserRequests: (requests: AskUserRequest[]) => void
  holdAskUser: (id: string) => void
  answerAskUser: (id: string, selected: string[], other: string | null) => Promise<void>
  dismissAskUser: (id: string) => Promise<void>
}

export const createAgentUiSlice: Slice<AgentUiSlice> = (set, get) => ({
  extensionUiRequest: null,
  extensionNotify: null,
  extensionStatuses: {},
  pendingPromptCounts: {},
  workspaceActivity: {},
  askUserRequests: [],
  askUserDeadlines: {},
  respondExtensionUi: (id, { value, confirmed }) => {
    const shown = get().extensionUiRequest
    if (shown?.id !== id) return
    set({ extensionUiRequest: null })
    const answer = value == null ? '' : String(value)
    // Until main has it: too late an answer comes back to the user.
    inBackground(answerDialog(shown, answer, confirmed === true).finally(() => takeAnswer(id)))
  },
  dismissExtensionUi: () => {
    const shown = get().extensionUiRequest
    if (!shown) return
    takeAnswer(shown.id)
    inBackground(answerDialog(shown, '', false))
    set({ extensionUiRequest: null })
  },
  dismissExtensionNotify: () => {
    const shown = get().extensionNotify
    if (shown?.id) inBackground(window.vellDesktop.ui.respondInput(shown.id, ''))
    set({ extensionNotify: null })
  },
  // Without an id: no agent waits for an answer to it.
  notifyFailure: (message) =>
    set({
      extensionNotify: {
        type: 'extension_ui_request',
        id: '',
        method: 'notify',
        notifyType: 'error',
        message,
      },
    }),
  handlePendingPromptCounts: (pendingPromptCounts) => set({ pendingPromptCounts }),
  handleWorkspaceActivity: (workspaceActivity) => set({ workspaceActivity }),
  recoverPendingPrompts: async () => {
    const { ui, workspace } = window.vellDesktop
    try {
      get().handleWorkspaceActivity(await workspace.getActivity())
    } catch {
      // The next push brings the whole map.
    }
    try {
      get().handlePendingPromptCounts(await ui.getPendingPrompts())
      const active = await workspace.getActive()
      if (active) await ui.flushPendingPrompts(active.id)
    } catch {
      // A held dialog is shown again with the next change of session or workspace.
    }
  },
  setAskUserRequests: (askUserRequests) => {
    const { askUserDeadlines: known, askUserRequests: before } = get()
    const timed = askUserRequests.filter(({ recommended }) => recommended !== undefined)
    const deadlines = timed.map(({ id, timeoutSeconds = 0 }) => {
      if (id in known) return [id, known[id]]
      setTimeout(() => takeRecommended(get, id), timeoutSeconds * 1000)
      return [id, Date.now() + timeoutSeconds * 1000]
    })
    set({ askUserRequests, askUserDeadlines: Object.fromEntries(deadlines) })
    for (const { id } of before) if (!isWaiting(get, id)) returnAnswer(get, id)
  },
  holdAskUser: (id) =>
    set(({ askUserDeadlines }) => ({ askUserDeadlines: { ...askUserDeadlines, [id]: null } })),
  answerAskUser: async (id, selected, other) => {
    get().holdAskUser(id)
    const keepAfterAll = takeAnswer(id)
    try {
      await window.vellDesktop.askUser.answer({ id, selected, other })
    } catch (error) {
      keepAfterAll()
      if (!isWaiting(get, id)) returnAnswer(get, id)
      throw error
    }
    set(({ askUserRequests }) => ({
      askUserRequests: askUserRequests.filter((request) => request.id !== id),
    }))
  },
  dismissAskUser: async (id) => {
    takeAnswer(id)
    const { requests } = await window.vellDesktop.askUser.dismiss(id)
    set({ askUserRequests: requests })
  },
})

const isWaiting = (get: GetStore, questionId: string): boolean =>
  get().askUserRequests.some(({ id }) => id === questionId)

/** Whether or not its chat is in view. */
function takeRecommended(get: GetStore, id: string): void {
  const { askUserRequests, askUserDeadlines, answerAskUser } = get()
  const recommended = askUserRequests.find((request) => request.id === id)?.recommended
  if (recommended === undefined || !askUserDeadlines[id]) return
  inBackground(answerAskUser(id, [recommended], null))
}

function answerDialog({ id, method }: ExtensionUiRequest, value: string, confirmed: boolean) {
  const { ui } = window.vellDesktop
  return method === 'confirm' ? ui.respondConfirm(id, confirmed) : ui.respondInput(id, value)
}

export function countPromptsWaitingElsewhere(
  counts: PendingPromptCounts,
  activeWorkspaceId: string | undefined,
): number {
  return Object.entries(counts)
    .filter(([workspaceId]) => workspaceId !== activeWorkspaceId)
    .reduce((total, [, count]) => total + count, 0)
}

export function formatPromptsWaiting(count: number): string {
  return t('store.promptsWaiting', { count })
}
