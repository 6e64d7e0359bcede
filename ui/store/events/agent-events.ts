import { isWorking } from '../../../shared/agent/activity'
import { setsWidget, VELL_INSPECT_WIDGET_KEY } from '../../../shared/agent/subagent-widgets'
import { promptResultRefusal, reportsNoAgentRun } from '../../../shared/prompts/prompt-outcome'
import type {
  AgentEvent,
  AgentMessage,
  ExtensionUiRequest,
  StatusChangeEvent,
  VellStatus,
} from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { t } from '../../i18n'
import { parseAgentMessage, stripAnsi } from '../../model/messages/agent-message'
import { failureOf } from '../../model/messages/failed-answers'
import type { ChatMessage } from '../../model/messages/types'
import {
  applyQorLifecycle,
  applyQorProgress,
  stopRunningSubagentTasks,
} from '../../model/tasks/tasks'
import { closeAllRunning } from '../../model/timeline/entries'
import { normalizeVellCommands } from '../agent/settings'
import { addFailure, addNotice } from '../chat/messages'
import { streamDelta, streamedField } from '../chat/streamed-text'
import { addEntry, closeEntry } from '../chat/timeline'
import { endTool, startTool, streamToolCall, updateTool } from '../chat/tool-calls'
import { commitAnswer, completeTurn } from '../chat/turn'
import { noteAgentEvent } from '../chat/turn-activity'
import { latestPromptAwaitsRun, noteAgentRun } from '../prompts/agent-runs'
import { endTurnWithoutAgent } from '../prompts/deliver'
import { noteWaitingSteers } from '../prompts/left-steers'
import { consumeLocalEcho, renewLocalEchoes } from '../prompts/local-echoes'
import { resumeSendQueue, settleSendQueue } from '../prompts/queued'
import { stopUnderWay } from '../prompts/stops'
import { enqueueAttachBackfill } from '../sessions/history'
import { chatMemory } from '../shown/chat-memory'
import { isActiveSessionListed, refreshSessionThenList } from '../shown/list'
import { idleTurnState } from '../shown/live-turn'
import { isBetweenSessions } from '../shown/navigation'
import { whileShown } from '../shown/questions'
import { agentOfStatus } from '../shown/runtime-state'
import type { AppStore, GetStore, SetStore, Slice } from '../store'
import { handleExtensionRequest } from './extension-requests'

export interface AgentEventsSlice {
  /** Takes whatever the shown session's agent reports. */
  handleVellEvent: (event: AgentEvent | StatusChangeEvent) => void
}

type Handler = (set: SetStore, get: GetStore, event: AgentEvent) => void

export const createAgentEventsSlice: Slice<AgentEventsSlice> = (set, get) => ({
  handleVellEvent: (event) => {
    // The agent that is being left still reports until main has moved on.
    if (isBetweenSessions()) return
    // The answer to a question of our own is no sign that the turn goes on.
    if (setsWidget(event as AgentEvent, VELL_INSPECT_WIDGET_KEY)) return
    noteAgentEvent()
    if (JOINING_EVENTS.has(event.type) && !get().isStreaming) {
      set({ isStreaming: true, reattachedMidTurn: true })
      void leaveUnlessRunning(set, get)
    }
    HANDLERS.get(event.type)?.(set, get, event as AgentEvent)
  },
})

/** They come only from a turn that runs; when none is shown, the chat joins it. */
const JOINING_EVENTS = new Set(['message_update', 'tool_execution_start', 'tool_execution_update'])

/** A late event makes the chat join a turn that is over already, and nothing else would end it. */
async function leaveUnlessRunning(set: SetStore, get: GetStore): Promise<void> {
  const { sessionRuntimes, activeSessionRuntimeId } = get()
  const runtime = activeSessionRuntimeId ? sessionRuntimes[activeSessionRuntimeId] : undefined
  if (!runtime || isWorking(runtime)) return
  const isShown = whileShown(get)
  const state = await window.vellDesktop.session.getState().catch(() => null)
  if (!isShown() || !get().reattachedMidTurn || !reportsNoAgentRun(state)) return
  completeTurn(set, get)
  set({ isStreaming: false, reattachedMidTurn: false })
  settleSendQueue(set, get, chatMemory().hasTurnFailed)
}

const HANDLERS = new Map<string, Handler>(
  Object.entries<Handler>({
    message_start: (set, get, { message }) => {
      if (!isRecord(message) || message.role !== 'user') return
      const prompt = parseAgentMessage(message)
      renewWaitingEchoes(get)
      if (!prompt?.content.trim()) return
      const isOwn = consumeLocalEcho(prompt.content)
      if (isOwn && isOwnPromptShown(get(), prompt)) return
      get().addMessage(prompt)
      if (isOwn) return
      if (!get().isStreaming) {
        const { streamingContent, streamingThinking, streamingToolCalls } = idleTurnState()
        set({ isStreaming: true, streamingContent, streamingThinking, streamingToolCalls })
      }
      addEntry(get, {
        type: 'system',
        title: t('timeline.externalPromptReceived'),
        status: 'success',
      })
    },

    message_update: (set, get, { assistantMessageEvent: update }) => {
      if (!isRecord(update)) return
      const field = streamedField(update.type)
      if (field) {
        streamDelta(set, get, {
          field,
          delta: typeof update.delta === 'string' ? update.delta : '',
          offset: typeof update.offset === 'number' ? update.offset : undefined,
        })
      } else {
        streamToolCall(set, update)
      }
    },

    message_end: (set, get, event) => {
      if (!isRecord(event.message) || event.message.role !== 'assistant') return
      const message = event.message as AgentMessage
      commitAnswer(set, get, message)
      const failure = failureOf(event.message)
      chatMemory().hasTurnFailed = failure !== null
      if (failure) get().addMessage(failure)
      addEntry(
        get,
        failure
          ? {
              type: 'assistant_message',
              title: t('timeline.assistantResponseFailed'),
              status: 'error',
            }
          : {
              type: 'assistant_message',
              title: t('timeline.assistantResponseComplete'),
              status: 'success',
            },
      )
    },

    turn_end: (set, get, { message }) =>
      completeTurn(set, get, isRecord(message) ? (message as AgentMessage) : undefined),

    agent_start: (set, get) => {
      noteAgentRun()
      chatMemory().hasTurnFailed = false
      // A chat that lacks its history still gets it when the turns are over.
      set({ isStreaming: true })
      addEntry(get, {
        type: 'system',
        kind: 'agent-run',
        title: t('timeline.agentStarted'),
        status: 'running',
      })
      if (!isActiveSessionListed(get())) refreshSessionThenList(get)
    },

    agent_end: (set, get) => {
      completeTurn(set, get)
      closeEntry(set, (entry) => entry.kind === 'agent-run', true)
      void get().refreshSessionStats()
      refreshSessionThenList(get)
      addEntry(get, { type: 'system', title: t('timeline.agentFinished'), status: 'success' })
      // The end of a stopped turn may come only after the next prompt was sent.
      if (latestPromptAwaitsRun()) return
      const { reattachedMidTurn } = get()
      set({ isStreaming: false, reattachedMidTurn: false })
      // What waits goes out once the history is there.
      if (reattachedMidTurn) void enqueueAttachBackfill(set, get)
      else settleSendQueue(set, get, chatMemory().hasTurnFailed)
    },

    tool_execution_start: (set, get, event) => {
      const { toolCallId, toolName, args } = toolEvent(event)
      startTool(set, { toolCallId, toolName, args })
      addEntry(get, {
        type: 'tool_start',
        title: t('timeline.tool', { tool: toolName }),
        ...(args !== undefined && { detail: JSON.stringify(args).slice(0, MAX_TOOL_DETAIL) }),
        status: 'running',
        metadata: { toolCallId },
      })
    },

    tool_execution_update: (set, _get, event) => {
      const { toolCallId, toolName, args, partialResult } = toolEvent(event)
      updateTool(set, { toolCallId, toolName, args }, partialResult)
    },

    tool_execution_end: (set, get, event) => {
      const { toolCallId, toolName, result, isError } = toolEvent(event)
      const hasFailed = isError === true
      endTool(set, { toolCallId, toolName }, result, hasFailed)
      closeEntry(
        set,
        ({ type, metadata }) => type === 'tool_start' && metadata?.toolCallId === toolCallId,
        !hasFailed,
      )
      addEntry(get, {
        type: 'tool_end',
        title: t('timeline.tool', { tool: toolName }),
        status: hasFailed ? 'error' : 'success',
        metadata: { toolCallId },
      })
    },

    queue_update: (set, get, { steering, followUp }) => {
      renewWaitingEchoes(get)
      set({
        pendingSteering: Array.isArray(steering) ? steering : [],
        pendingFollowUp: Array.isArray(followUp) ? followUp : [],
      })
      noteWaitingSteers(get())
    },

    compaction_start: (_set, get, { reason }) => {
      addNotice(get, t('store.messages.compactingContext', { reason: String(reason ?? '') }))
      addEntry(get, {
        type: 'compaction',
        title: t('timeline.compactionStarted'),
        status: 'running',
      })
    },

    compaction_end: (set, get, { aborted, result, errorMessage }) => {
      const failure = aborted
        ? t('store.messages.compactionAborted')
        : errorMessage
          ? t('store.messages.error', { detail: String(errorMessage) })
          : null
      if (failure) addFailure(get, failure)
      else if (result) addNotice(get, t('store.messages.contextCompacted'))
      closeEntry(set, ({ type }) => type === 'compaction', !failure)
      addEntry(get, {
        type: 'compaction',
        title: failure ?? t('timeline.compactionComplete'),
        status: failure ? 'error' : 'success',
      })
      // A long one ends after its request was given up, and an automatic one had none.
      void get().refreshSessionState()
      void get().refreshSessionStats()
    },

    auto_retry_start: (set, get, { attempt, maxAttempts, errorMessage }) => {
      // The turn goes on, and what waits for its end goes on waiting.
      set({ isStreaming: true })
      resumeSendQueue(set, get)
      addNotice(
        get,
        t('store.messages.retrying', {
          attempt: Number(attempt),
          maxAttempts: Number(maxAttempts),
          detail: String(errorMessage ?? ''),
        }),
      )
      addEntry(get, {
        type: 'retry',
        title: t('timeline.retryAttempt', { attempt: Number(attempt) }),
        status: 'running',
      })
    },

    auto_retry_end: (set, get, { success }) => {
      if (success) {
        chatMemory().hasTurnFailed = false
        resumeSendQueue(set, get)
      } else {
        // Between two attempts no run is left to end the turn. If the user stops it, nothing failed.
        if (get().isStreaming) settleSendQueue(set, get, !stopUnderWay(get()))
        set({ isStreaming: false })
        void get().refreshSessionStats()
      }
      closeEntry(set, ({ type }) => type === 'retry', Boolean(success))
      addEntry(get, {
        type: 'retry',
        title: t('timeline.retryComplete'),
        status: success ? 'success' : 'error',
      })
    },

    available_commands_update: (set, _get, { commands }) =>
      set({ commands: normalizeVellCommands(commands) }),

    command_output: (_set, get, { text }) => {
      const output = typeof text === 'string' ? stripAnsi(text) : ''
      if (output.trim()) addNotice(get, output)
    },

    prompt_result: (set, get, event) => {
      if (latestPromptAwaitsRun())
        endTurnWithoutAgent(set, get, promptResultRefusal(event as PromptResult)?.reason)
    },

    subagent_lifecycle: (set, _get, { payload }) =>
      set(({ subagentTasks }) => ({ subagentTasks: applyQorLifecycle(subagentTasks, payload) })),

    subagent_progress: (set, _get, { payload }) =>
      set(({ subagentTasks }) => ({ subagentTasks: applyQorProgress(subagentTasks, payload) })),

    config_update: (_set, get) => void get().refreshSessionState(),

    extension_ui_request: (set, get, event) =>
      handleExtensionRequest(set, get, event as ExtensionUiRequest),

    session_info_changed: nameSession,
    session_info_update: nameSession,

    status_change: (set, get, event) => {
      const agent = event as unknown as VellStatus
      const { status, engine = get().vellEngine } = agent
      set(agentOfStatus({ ...agent, engine }))
      if (status === 'stopped' || status === 'error') {
        if (get().isStreaming) {
          completeTurn(set, get)
          set({ isStreaming: false, reattachedMidTurn: false })
        }
        set(({ timelineEvents, subagentTasks }) => ({
          timelineEvents: closeAllRunning(timelineEvents, 'error'),
          subagentTasks: stopRunningSubagentTasks(subagentTasks),
        }))
      }
    },
  }),
)

const MAX_TOOL_DETAIL = 200

type PromptResult = Parameters<typeof promptResultRefusal>[0]

interface ToolEvent extends AgentEvent {
  toolCallId: string
  toolName: string
  args?: unknown
  partialResult?: unknown
  result?: unknown
  isError?: boolean
}

function toolEvent(event: AgentEvent): ToolEvent {
  const { toolCallId, toolName } = event
  return {
    ...event,
    toolCallId: String(toolCallId ?? ''),
    toolName: typeof toolName === 'string' ? toolName : 'unknown',
  }
}

/** One that steered a turn is not, if the user left and came back before the agent read it. */
function isOwnPromptShown({ reattachedMidTurn, messages }: AppStore, { content }: ChatMessage) {
  return (
    !reattachedMidTurn || messages.some((row) => row.role === 'user' && row.content === content)
  )
}

/** An agent may read what waits before it tells that it waits no longer, or after. */
function renewWaitingEchoes(get: GetStore): void {
  const { pendingSteering, pendingFollowUp } = get()
  renewLocalEchoes([...pendingSteering, ...pendingFollowUp])
}

function nameSession(set: SetStore, _get: GetStore, event: AgentEvent): void {
  const given = event.name ?? event.title
  const name = (typeof given === 'string' && given.trim()) || null
  set(({ sessionState, sessionList }) => {
    const file = sessionState?.sessionFile
    const listed = file ? sessionList.findIndex(({ path }) => path === file) : -1
    const row = sessionList[listed]
    return {
      ...(sessionState && {
        sessionState: {
          ...sessionState,
          sessionName: name,
          ...(typeof event.sessionId === 'string' && { sessionId: event.sessionId }),
        },
      }),
      ...(row && row.name !== name && { sessionList: sessionList.with(listed, { ...row, name }) }),
    }
  })
}
