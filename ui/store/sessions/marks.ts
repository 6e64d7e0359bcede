import type {
  ArchivedSessionMap,
  AutoTagCandidate,
  AutoTagMap,
  SessionDeleteResult,
  SessionListEntry,
  SessionTagMap,
} from '../../../shared/types/sessions'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { shownSession } from '../shown/identity'
import { leaveChat } from '../shown/leave-chat'
import { whileShownCloses } from '../shown/navigation'
import { whileUserStays } from '../shown/questions'
import type { Slice } from '../store'
import { switchFromClosed } from './switch'

/** Tags, archive marks and deletion; a session goes by its file's name without the extension. */
export interface SessionMarksSlice {
  sessionTags: SessionTagMap
  autoTags: AutoTagMap
  allUsedTags: string[]
  archivedSessions: ArchivedSessionMap
  showArchived: boolean
  loadTags: () => Promise<void>
  addSessionTag: (sessionId: string, tag: string) => Promise<void>
  removeSessionTag: (sessionId: string, tag: string) => Promise<void>
  ensureAutoTags: (sessions: AutoTagCandidate[]) => Promise<void>
  removeAutoTag: (sessionId: string) => Promise<void>
  getTagsForSession: (sessionId: string) => string[]
  loadArchivedSessions: () => Promise<void>
  archiveSession: (sessionId: string) => Promise<void>
  unarchiveSession: (sessionId: string) => Promise<void>
  toggleShowArchived: () => void
  /** The caller has asked the user. */
  deleteSession: (
    session: Pick<SessionListEntry, 'path' | 'sessionId'>,
  ) => Promise<SessionDeleteResult>
}

const NO_TAGS: string[] = []

export const createSessionMarksSlice: Slice<SessionMarksSlice> = (set, get) => {
  const setTags = async (sessionId: string, tags: string[]) => {
    set(({ sessionTags }) => ({ sessionTags: bySession({ ...sessionTags, [sessionId]: tags }) }))
    set({ allUsedTags: await window.vellDesktop.tags.getAllUsed() })
  }

  return {
    sessionTags: bySession({}),
    autoTags: bySession({}),
    allUsedTags: [],
    archivedSessions: bySession({}),
    showArchived: false,
    loadTags: async () => {
      const { tags } = window.vellDesktop
      try {
        const [sessionTags, allUsedTags, autoTags] = await Promise.all([
          tags.getAll(),
          tags.getAllUsed(),
          tags.autoGetAll(),
        ])
        set({ sessionTags: bySession(sessionTags), allUsedTags, autoTags: bySession(autoTags) })
      } catch {
        // The tags known before stay shown.
      }
    },
    addSessionTag: async (sessionId, tag) => {
      try {
        const tags = await window.vellDesktop.tags.add(sessionId, tag)
        // One that is no tag, such as "#", replaces nothing.
        if (tags.length > 0) set(({ autoTags }) => ({ autoTags: without(autoTags, sessionId) }))
        await setTags(sessionId, tags)
      } catch {
        // The session keeps the tags it had.
      }
    },
    removeSessionTag: async (sessionId, tag) => {
      try {
        await setTags(sessionId, await window.vellDesktop.tags.remove(sessionId, tag))
      } catch {
        // The session keeps the tags it had.
      }
    },
    ensureAutoTags: async (sessions) => {
      try {
        set({ autoTags: bySession(await window.vellDesktop.tags.autoEnsure(sessions)) })
      } catch {
        // Sessions without an automatic tag are tried again with the next list.
      }
    },
    removeAutoTag: async (sessionId) => {
      try {
        await window.vellDesktop.tags.autoRemove(sessionId)
        set(({ autoTags }) => ({ autoTags: without(autoTags, sessionId) }))
      } catch {
        // The tag stays.
      }
    },
    getTagsForSession: (sessionId) => get().sessionTags[sessionId] ?? NO_TAGS,
    loadArchivedSessions: async () => {
      try {
        set({ archivedSessions: bySession(await window.vellDesktop.session.listArchived()) })
      } catch {
        // The marks known before stay.
      }
    },
    archiveSession: async (sessionId) => {
      try {
        set({ archivedSessions: bySession(await window.vellDesktop.session.archive(sessionId)) })
      } catch (error) {
        addFailure(get, t('store.messages.archiveError', { detail: formatIpcError(error) }))
      }
    },
    unarchiveSession: async (sessionId) => {
      try {
        set({ archivedSessions: bySession(await window.vellDesktop.session.unarchive(sessionId)) })
      } catch (error) {
        addFailure(get, t('store.messages.unarchiveError', { detail: formatIpcError(error) }))
      }
    },
    toggleShowArchived: () => set(({ showArchived }) => ({ showArchived: !showArchived })),
    deleteSession: async ({ path, sessionId }) => {
      const { file, runtimeId } = shownSession(get())
      const wasShown = file === path
      const isStaying = whileUserStays(get)
      /** Main ends the agent first, or that could write the file anew. */
      const reopen = async () => {
        const hasEnded = get().activeSessionRuntimeId !== runtimeId
        if (wasShown && hasEnded && isStaying()) {
          await switchFromClosed(set, get, path, { keepView: true })
        }
      }
      try {
        const removal = window.vellDesktop.session.delete(path)
        const result = await (wasShown ? whileShownCloses(get, isStaying, removal) : removal)
        if (!result.ok) {
          await reopen()
          return result
        }
        set(({ archivedSessions }) => ({ archivedSessions: without(archivedSessions, sessionId) }))
        await get().refreshSessionList()
        if (wasShown && isStaying()) {
          if (result.replacementSessionPath) {
            await switchFromClosed(set, get, result.replacementSessionPath)
          } else {
            leaveChat(set, { sessionLoading: true })
            await get().createNewSession()
          }
        }
        return result
      } catch (error) {
        const detail = formatIpcError(error)
        await reopen()
        addFailure(get, t('store.messages.deleteError', { detail }))
        return { ok: false, method: 'unlink', error: detail, replacementSessionPath: null }
      }
    },
  }
}

function without<Value>(record: Record<string, Value>, key: string): Record<string, Value> {
  if (!(key in record)) return record
  const { [key]: _dropped, ...rest } = record
  return bySession(rest)
}

/** A file may be named "constructor": its session must find nothing that isn't its own. */
const bySession = <Value>(record: Record<string, Value>): Record<string, Value> =>
  Object.assign(Object.create(null), record)
