/** A tool call of the running turn. */
export interface StreamingToolCall {
  name: string
  /** JSON text, possibly still arriving. */
  args: string
  isExecuting: boolean
  startedAt?: number
  result?: string
  isError?: boolean
  durationMs?: number
}

export type StreamingToolCalls = ReadonlyMap<string, StreamingToolCall>

export interface LiveTurn {
  isStreaming: boolean
  /** What the current assistant message has streamed so far. */
  streamingContent: string
  streamingThinking: string
  /** By tool call id, in the order they appeared. */
  streamingToolCalls: StreamingToolCalls
  pendingSteering: unknown[]
  pendingFollowUp: unknown[]
  /** The chat joined a turn already running; its history is loaded anew when the turn ends. */
  reattachedMidTurn: boolean
}

export function idleTurnState(): LiveTurn {
  return {
    isStreaming: false,
    streamingContent: '',
    streamingThinking: '',
    streamingToolCalls: new Map(),
    pendingSteering: [],
    pendingFollowUp: [],
    reattachedMidTurn: false,
  }
}
