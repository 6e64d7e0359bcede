import { sessionPreview, truncateTitle } from '../../../shared/session-preview'
import type { ForkPoint } from '../../../shared/types/sessions'
import { messageOf } from '../../../shared/values'
import type { ChatMessage } from '../../chat/types'
import { t } from '../../i18n'
import { forkPointForUserMessage, normalizeForkMessages } from '../../sessions/fork-points'
import { buildLineageTree, type SessionLineageNode } from '../../sessions/lineage'
import { addNotice } from '../chat/messages'
import type { Slice } from '../store'

const EDITED_TITLE_MAX_CHARS = 24

/** What stops the answer that the shown session is still writing. */
type SessionChange = 'fork' | 'clone' | 'changeFolder' | 'permissionMode'

export interface ForksSlice {
  /** The places where the shown session can be forked. */
  forkMessages: ForkPoint[]
  lineage: SessionLineageNode[]
  confirmSessionChange: (change: SessionChange) => Promise<boolean>
  setSessionName: (name: string) => Promise<void>
  loadForkMessages: () => Promise<void>
  /** True when the fork is shown. */
  forkFrom: (entryId: string) => Promise<boolean>
  cloneBranch: () => Promise<void>
  /** True when the conversation went on from before that message with the new text. */
  editAndResend: (messageId: string, text: string) => Promise<boolean>
  loadLineage: () => Promise<void>
}

export const createForksSlice: Slice<ForksSlice> = (set, get) => ({
  forkMessages: [],
  lineage: [],
  confirmSessionChange: async (change) =>
    !get().isStreaming ||
    get().requestConfirm({
      title: t('store.confirm.stillWorkingTitle'),
      ...sessionChangePrompt(change),
      cancelLabel: t('store.confirm.keepWorkingLabel'),
      danger: true,
    }),
  setSessionName: async (name) => {
    try {
      await window.vellDesktop.session.setName(name)
    } catch {
      // The session keeps the name it had.
    }
  },
  loadForkMessages: async () => {
    try {
      const points = await window.vellDesktop.session.getForkMessages()
      set({ forkMessages: normalizeForkMessages(points) })
    } catch {
      set({ forkMessages: [] })
    }
  },
  forkFrom: async (entryId) => {
    if (!(await get().confirmSessionChange('fork'))) return false
    const reply = await window.vellDesktop.session.fork(entryId)
    if (!reply?.success) return false
    await get().reloadActiveSession()
    return reply.data?.cancelled !== true
  },
  cloneBranch: async () => {
    if (!(await get().confirmSessionChange('clone'))) return
    const reply = await window.vellDesktop.session.clone()
    if (reply?.success) await get().reloadActiveSession()
  },
  editAndResend: async (messageId, text) => {
    try {
      await get().loadForkMessages()
      const { messages, forkMessages, sessionState } = get()
      const point = forkPointForUserMessage(messages, messageId, forkMessages)
      if (!point) throw new Error(t('store.messages.editNotInSession'))
      const title = sessionTitleForFork(sessionState?.sessionName, messages)
      if (!(await get().forkFrom(point.entryId))) return false
      if (title) {
        const name = truncateTitle(title, EDITED_TITLE_MAX_CHARS)
        await get().setSessionName(t('store.messages.editedSessionName', { title: name }))
      }
    } catch (error) {
      addNotice(get, t('store.messages.editResendError', { detail: messageOf(error) }))
      return false
    }
    await get().sendPrompt(text)
    return true
  },
  loadLineage: async () => {
    try {
      set({ lineage: buildLineageTree(await window.vellDesktop.session.getLineage()) })
    } catch {
      set({ lineage: [] })
    }
  },
})

function sessionChangePrompt(change: SessionChange): {
  message: string
  confirmLabel: string
} {
  const confirm = {
    fork: 'forkAnywayLabel',
    clone: 'cloneAnywayLabel',
    changeFolder: 'changeAnywayLabel',
    permissionMode: 'changeAnywayLabel',
  } as const
  return {
    message: t(`store.confirm.${change}Message`),
    confirmLabel: t(`store.confirm.${confirm[change]}`),
  }
}

function sessionTitleForFork(
  sessionName: string | null | undefined,
  messages: ChatMessage[],
): string | null {
  const firstPrompt = messages.find(({ role }) => role === 'user')?.content ?? ''
  return sessionName?.trim() || sessionPreview(firstPrompt)
}
