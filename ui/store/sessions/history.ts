import type { AgentMessagesData } from '../../../shared/types/agent'
import { t } from '../../i18n'
import { parseStoredMessage } from '../../model/messages/failed-answers'
import { markUnansweredToolCallsRunning } from '../../model/messages/running-tool-calls'
import type { ChatMessage } from '../../model/messages/types'
import { moveIntoHistory } from '../chat/calls-in-history'
import { notice } from '../chat/messages'
import { rejoinSteers } from '../prompts/left-steers'
import { withPromptRefusal } from '../prompts/refusal'
import { beginHistoryLoad } from '../shown/history-loads'
import { scheduleSessionListRefresh } from '../shown/list'
import { isBetweenSessions } from '../shown/navigation'
import { whileShown } from '../shown/questions'
import type { GetStore, SetStore } from '../store'
import { staysBelow } from './rows-below-history'
import { enqueueSessionStep } from './switch'

const PARSE_CHUNK = 50

/** Fills the chat with the shown session's history, which can be read also where no agent starts. */
export async function loadHistory(
  set: SetStore,
  get: GetStore,
  { refreshList = true }: { refreshList?: boolean } = {},
): Promise<void> {
  const { vellStatus, activeSessionRuntimeId: runtimeId, messages: before } = get()
  if (vellStatus !== 'running' && vellStatus !== 'error') return
  const isShown = whileShown(get)
  const load = beginHistoryLoad(runtimeId)
  const isCurrent = () => load.isLatest() && isShown()

  set({ sessionLoading: true })
  void get().refreshSessionState()
  void get().refreshSessionStats()
  try {
    const reply = await window.vellDesktop.session.getMessages()
    if (!isCurrent()) return
    const history = reply?.success ? reply.data : undefined
    if (!Array.isArray(history?.messages)) {
      set({ sessionLoading: false })
    } else {
      const parsed = await parseMessagesChunked(history.messages, before, isCurrent)
      if (!parsed) return
      const { messages, isStreaming, reattachedMidTurn, sessionRuntimes } = get()
      const knowsMore = hasGoneOn(before, messages) || (isStreaming && before.length > 0)
      if (knowsMore && !(isStreaming && beginsEarlier(parsed, messages))) {
        const isPartMissing = reattachedMidTurn || parsed.length > 0
        if (!isPartMissing) load.noteRead()
        set({ sessionLoading: false, reattachedMidTurn: isStreaming && isPartMissing })
        if (!isStreaming) void enqueueAttachBackfill(set, get)
        return
      }
      const top = truncationNotice(history).map(identityKeeper(before))
      const below = messages.filter(staysBelow(parsed, { isTurnNews: knowsMore }))
      // What the page has told of a compaction moves to the top.
      const known = [...top, ...parsed, ...below.filter(({ id }) => id !== top[0]?.id)]
      load.noteRead()
      const live = isStreaming && reattachedMidTurn ? markUnansweredToolCallsRunning(known) : known
      const waiting = rejoinSteers(get, known)
      const calls = moveIntoHistory(live, get().streamingToolCalls)
      set(({ pendingSteering }) => ({
        ...calls,
        messages: [
          ...withPromptRefusal(calls.messages, runtimeId ? sessionRuntimes[runtimeId] : undefined),
          ...waiting,
        ],
        // The agent lists them again only when one more comes or goes.
        pendingSteering:
          pendingSteering.length > 0 ? pendingSteering : waiting.map(({ content }) => content),
        sessionLoading: false,
        ...(knowsMore && { reattachedMidTurn: true }),
      }))
    }
    if (refreshList) scheduleSessionListRefresh(get)
  } catch {
    if (isCurrent()) set({ sessionLoading: false })
  } finally {
    load.end()
  }
}

/** No other session is shown after all: what was loading when it was asked for loads anew. */
export function resumeLoading(set: SetStore, get: GetStore): void {
  if (!get().sessionLoading) return
  set({ sessionLoading: false })
  if (!isBetweenSessions()) void get().reloadActiveSession({ refreshList: false })
}

/** Whether more came than notices of the page, which stay beside any history. */
function hasGoneOn(before: ChatMessage[], messages: ChatMessage[]): boolean {
  return (
    before.some((message, index) => messages[index] !== message) ||
    messages.slice(before.length).some(({ role }) => role !== 'system')
  )
}

/** False for a conversation that began in this chat, and so with a prompt that is shown. */
function beginsEarlier([first]: ChatMessage[], messages: ChatMessage[]): boolean {
  const prompt = messages.find(({ role }) => role === 'user')
  return first !== undefined && (!prompt || first.timestamp < prompt.timestamp)
}

/** Brings in what a turn wrote before the chat joined it, once no switch is under way. */
export function enqueueAttachBackfill(set: SetStore, get: GetStore): Promise<void> {
  const isShown = whileShown(get)
  return enqueueSessionStep(async () => {
    if (!isShown()) return
    if (get().isStreaming) set({ reattachedMidTurn: true })
    else await get().reloadActiveSession({ refreshList: false })
  })
}

/** Yields between chunks, so that a long history doesn't hold up the page; null once unwanted. */
async function parseMessagesChunked(
  raw: unknown[],
  before: ChatMessage[],
  isWanted: () => boolean,
): Promise<ChatMessage[] | null> {
  const parsed: ChatMessage[] = []
  const keepIdentity = identityKeeper(before)
  for (let start = 0; start < raw.length; start += PARSE_CHUNK) {
    if (!isWanted()) return null
    for (const message of raw.slice(start, start + PARSE_CHUNK)) {
      parsed.push(...parseStoredMessage(message).map(keepIdentity))
    }
    await new Promise((resolve) => setTimeout(resolve, 0))
  }
  return isWanted() ? parsed : null
}

function truncationNotice(history: AgentMessagesData): ChatMessage[] {
  const shown = history.messages.length
  // The agent knows only a summary of the older messages; the session's file has them all.
  if (history.messages.some(({ role }) => role === 'compactionSummary')) {
    const text = t('store.messages.contextCompacted')
    return [notice(text, { historyTruncation: { shown, total: shown } })]
  }
  if (!history.truncatedFromStart || shown === 0) return []
  const total = history.totalMessageCount ?? shown
  const text = t('store.messages.truncatedHistory', { count: shown, total })
  return [notice(text, { historyTruncation: { shown, total } })]
}

/** Rows that were shown before keep their ids, and unchanged ones stay the very same. */
function identityKeeper(before: ChatMessage[]): (loaded: ChatMessage) => ChatMessage {
  const known = new Map<string, ChatMessage[]>()
  for (const message of before) {
    const outline = outlineOf(message)
    const alike = known.get(outline)
    if (alike) alike.push(message)
    else known.set(outline, [message])
  }
  return (message) => {
    const alike = known.get(outlineOf(message)) ?? []
    const place = alike.findIndex(
      ({ content, thinking }) => content === message.content && thinking === message.thinking,
    )
    const [match] = place < 0 ? [] : alike.splice(place, 1)
    if (!match) return message
    const { id, initiallyShowThinking } = match
    const kept = {
      ...message,
      id,
      ...(initiallyShowThinking !== undefined && { initiallyShowThinking }),
    }
    return isSameMessage(kept, match) ? match : kept
  }
}

/** Short, since a key as long as the text itself would hold up the page in a long session. */
function outlineOf({ role, content, thinking, toolCallId, toolCalls }: ChatMessage): string {
  const isBlank = content === '' && !thinking
  const callIds = isBlank ? (toolCalls ?? []).map(({ id }) => id) : []
  return [role, toolCallId, content.length, content.slice(0, 40), ...callIds].join('\0')
}

function isSameMessage(a: ChatMessage, b: ChatMessage): boolean {
  const keys = Object.keys(a) as (keyof ChatMessage)[]
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) =>
      typeof a[key] === 'object'
        ? JSON.stringify(a[key]) === JSON.stringify(b[key])
        : a[key] === b[key],
    )
  )
}
