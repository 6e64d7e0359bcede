import {
  applySubagentToolEvent,
  isSubagentTool,
  type SubagentToolEvent,
} from '../../../shared/agent/subagent-tool-calls'
import { isRecord } from '../../../shared/values'
import { toolResultText } from '../../model/messages/agent-message'
import { boundAccents } from '../../model/messages/bounded-accents'
import type { StreamingToolCall } from '../shown/live-turn'
import type { AppStore, SetStore } from '../store'
import { endInHistory, runsInHistory } from './calls-in-history'

interface ToolRun {
  toolCallId: string
  toolName: string
  args?: unknown
}

/** Follows a tool call while the agent still writes it. */
export function streamToolCall(set: SetStore, update: Record<string, unknown>): void {
  const call = toolCallOf(update)
  if (!call) return
  const id = String(call.id ?? '')
  switch (update.type) {
    case 'toolcall_start':
      set((state) =>
        withCall(state, id, {
          name: String(call.name ?? 'unknown'),
          args: '',
          isExecuting: true,
          startedAt: Date.now(),
        }),
      )
      break
    case 'toolcall_delta':
      changeCall(set, id, ({ args }) => ({ args: args + String(update.delta ?? '') }))
      break
    case 'toolcall_end':
      if (call.arguments !== undefined) {
        changeCall(set, id, () => ({ args: JSON.stringify(call.arguments) }))
      }
      break
  }
}

function toolCallOf({ toolCall, partial, contentIndex }: Record<string, unknown>) {
  if (isRecord(toolCall)) return toolCall
  const blocks = isRecord(partial) ? partial.content : undefined
  const block = Array.isArray(blocks) ? blocks[Number(contentIndex)] : undefined
  return isRecord(block) ? block : undefined
}

export function startTool(set: SetStore, run: ToolRun): void {
  set((state) => ({
    ...withCall(state, run.toolCallId, {
      name: run.toolName,
      args: argsText(run.args),
      isExecuting: true,
      startedAt: Date.now(),
    }),
    ...subagentsAfter(state, run, { phase: 'start', isError: false }),
  }))
}

export function updateTool(set: SetStore, run: ToolRun, partialResult: unknown): void {
  const { text, details } = readResult(partialResult)
  set((state) => {
    const call = state.streamingToolCalls.get(run.toolCallId) ?? {
      name: run.toolName,
      args: argsText(run.args),
      isExecuting: true,
    }
    return {
      ...withCall(state, run.toolCallId, { ...call, result: text || call.result }),
      ...subagentsAfter(state, run, { phase: 'update', details, isError: false }),
    }
  })
}

export function endTool(set: SetStore, run: ToolRun, result: unknown, isError: boolean): void {
  const { text, details } = readResult(result)
  set((state) => {
    const id = run.toolCallId
    const call = state.streamingToolCalls.get(id)
    const ended = {
      ...(call ?? { name: run.toolName, args: argsText(run.args) }),
      isExecuting: false,
      isError,
      result: text || call?.result,
      durationMs: call?.startedAt ? Date.now() - call.startedAt : call?.durationMs,
    }
    return {
      // One that began before the chat joined the turn may end before the history has come.
      ...(call || (state.isStreaming && state.sessionLoading)
        ? withCall(state, id, ended)
        : { messages: endInHistory(state.messages, id, ended) }),
      ...subagentsAfter(state, run, { phase: 'end', details, isError }),
    }
  })
}

const argsText = (args: unknown) => boundAccents(JSON.stringify(args ?? {}))

function readResult(result: unknown): { text: string; details: unknown } {
  return isRecord(result)
    ? { text: toolResultText(result.content), details: result.details }
    : { text: '', details: undefined }
}

/** No turn has as many; each more would make all the next ones dearer. */
const MAX_LIVE_CALLS = 1000

function withCall(state: AppStore, id: string, call: StreamingToolCall): Partial<AppStore> {
  if (!state.streamingToolCalls.has(id) && runsInHistory(state.messages, id)) return {}
  const streamingToolCalls = new Map(state.streamingToolCalls).set(id, call)
  const [oldest] = streamingToolCalls.keys()
  if (streamingToolCalls.size > MAX_LIVE_CALLS) streamingToolCalls.delete(oldest!)
  return { streamingToolCalls }
}

function changeCall(
  set: SetStore,
  id: string,
  change: (call: StreamingToolCall) => Partial<StreamingToolCall>,
): void {
  set((state) => {
    const call = state.streamingToolCalls.get(id)
    return call ? withCall(state, id, { ...call, ...change(call) }) : {}
  })
}

function subagentsAfter(
  { subagentTasks, vellEngine, subagentEventsSupported }: AppStore,
  { toolCallId, toolName, args }: ToolRun,
  event: Pick<SubagentToolEvent, 'phase' | 'isError'> & { details?: unknown },
): Partial<AppStore> {
  const reportsItself = vellEngine === 'qor' && subagentEventsSupported
  if (!isSubagentTool(toolName) || reportsItself) return {}
  return {
    subagentTasks: applySubagentToolEvent(subagentTasks, {
      toolCallId,
      args,
      details: event.details,
      phase: event.phase,
      isError: event.isError,
      source: vellEngine === 'qor' ? 'qor' : 'vell-subagents',
    }),
  }
}
