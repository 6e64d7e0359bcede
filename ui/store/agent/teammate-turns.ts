import { useSyncExternalStore } from 'react'
import type { AgentEvent } from '../../../shared/types/agent'
import type { TeamActiveReport, TeamMemberEvent } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { parseAgentMessage } from '../../model/messages/agent-message'
import { parseStoredMessage } from '../../model/messages/failed-answers'
import type { ChatMessage } from '../../model/messages/types'
import { placeStreamedDelta } from '../chat/streamed-text'
import type { StreamingToolCall, StreamingToolCalls } from '../shown/live-turn'

/** What a teammate is writing, before its session file has it. */
export interface LiveTeamMessage {
  content: string
  thinking: string
  toolCalls: StreamingToolCalls
}

export interface TeammateTurn {
  live: LiveTeamMessage | null
  /** The last row of the live message, once that is complete: the session file has it by now, or soon. */
  finished: ChatMessage | null
  /** Counts what may have reached the session file. */
  ends: number
}

const EMPTY_LIVE: LiveTeamMessage = { content: '', thinking: '', toolCalls: new Map() }
const NO_TURN: TeammateTurn = { live: null, finished: null, ends: 0 }
const REDRAW_MS = 60

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
const isAssistant = (message: unknown) => isRecord(message) && message.role === 'assistant'

/** The turn after the next event of its agent. */
export function followTurn(turn: TeammateTurn, event: AgentEvent): TeammateTurn {
  switch (event.type) {
    case 'agent_start':
      return { ...turn, live: null, finished: null }
    case 'message_start':
      return isAssistant(event.message) ? { ...turn, live: EMPTY_LIVE, finished: null } : turn
    case 'message_update': {
      // Without its beginning a message is better read from the file.
      if (!turn.live || !isRecord(event.assistantMessageEvent)) return turn
      const live = addUpdate(turn.live, event.assistantMessageEvent)
      return live === turn.live ? turn : { ...turn, live }
    }
    case 'message_end': {
      const message = isAssistant(event.message) ? parseAgentMessage(event.message) : null
      const ends = turn.ends + 1
      const finished = parseStoredMessage(event.message).at(-1)
      return message && finished ? { live: liveFrom(message), finished, ends } : { ...turn, ends }
    }
    case 'agent_end':
      return { ...turn, ends: turn.ends + 1 }
    default:
      return turn
  }
}

function liveFrom({ content, thinking = '', toolCalls = [] }: ChatMessage): LiveTeamMessage {
  const calls = new Map<string, StreamingToolCall>()
  for (const { id, name, arguments: args } of toolCalls) {
    calls.set(id || `${name}-${calls.size}`, { name, args, isExecuting: true })
  }
  return { content, thinking, toolCalls: calls }
}

function addUpdate(live: LiveTeamMessage, update: Record<string, unknown>): LiveTeamMessage {
  const { type, content, toolCall } = update
  const offset = typeof update.offset === 'number' ? update.offset : undefined
  const place = (text: string) => placeStreamedDelta(text, textOf(update.delta), offset) ?? text
  switch (type) {
    case 'text_delta':
      return { ...live, content: place(live.content) }
    case 'thinking_delta':
      return { ...live, thinking: place(live.thinking) }
    case 'text_end':
      return typeof content === 'string' ? { ...live, content } : live
    case 'thinking_end':
      return typeof content === 'string' ? { ...live, thinking: content } : live
    case 'toolcall_start':
    case 'toolcall_delta':
    case 'toolcall_end':
      return isRecord(toolCall) ? addCall(live, toolCall, type !== 'toolcall_end') : live
    default:
      return live
  }
}

function addCall(
  live: LiveTeamMessage,
  call: Record<string, unknown>,
  isExecuting: boolean,
): LiveTeamMessage {
  const name = textOf(call.name)
  const id = textOf(call.id) || `${name}-${live.toolCalls.size}`
  const known = live.toolCalls.get(id)
  const next = {
    ...known,
    name: name || known?.name || 'unknown',
    args: JSON.stringify(call.arguments ?? {}),
    isExecuting,
  }
  return { ...live, toolCalls: new Map(live.toolCalls).set(id, next) }
}

// Beside the store: several teammates stream at once, mostly with nobody looking.
const turns = new Map<string, TeammateTurn>()
const listeners = new Set<() => void>()
let redraw: ReturnType<typeof setTimeout> | undefined

const keyOf = (runtimeId: string, memberName: string) => JSON.stringify([runtimeId, memberName])

export function followTeammate({ runtimeId, memberName, event }: TeamMemberEvent): void {
  const key = keyOf(runtimeId, memberName)
  turns.set(key, followTurn(turns.get(key) ?? NO_TURN, event))
  if (listeners.size === 0 || redraw !== undefined) return
  redraw = setTimeout(() => {
    redraw = undefined
    for (const notify of [...listeners]) notify()
  }, REDRAW_MS)
}

export function forgetTeammatesExcept(teams: TeamActiveReport): void {
  const known = Object.values(teams).flatMap(({ runtimeId, members }) =>
    members.map(({ name }) => keyOf(runtimeId, name)),
  )
  for (const key of turns.keys()) if (!known.includes(key)) turns.delete(key)
}

export const teammateTurn = (runtimeId: string, memberName: string): TeammateTurn =>
  turns.get(keyOf(runtimeId, memberName)) ?? NO_TURN

export const useTeammateTurn = (runtimeId: string, memberName: string): TeammateTurn =>
  useSyncExternalStore(subscribe, () => teammateTurn(runtimeId, memberName))

function subscribe(notify: () => void): () => void {
  listeners.add(notify)
  return () => listeners.delete(notify)
}
