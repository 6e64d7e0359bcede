/** An image as the chat shows it; `data` is empty when the history left an oversized one out. */
export interface ChatImageAttachment {
  kind: 'image'
  name: string
  mimeType: string
  data: string
}

export interface ChatToolCall {
  id: string
  name: string
  /** JSON text. */
  arguments: string
  result?: string
  isError?: boolean
  isExecuting?: boolean
  durationMs?: number
}

export interface ChatMessage {
  id: string
  role: 'user' | 'assistant' | 'toolResult' | 'system'
  content: string
  timestamp: number
  attachments?: ChatImageAttachment[]
  /** No agent read this prompt: the session lacks it. */
  isUnread?: true
  thinking?: string
  /** The thinking streamed while the user watched, so its section starts open. */
  initiallyShowThinking?: boolean
  toolCalls?: ChatToolCall[]
  model?: string
  provider?: string
  /** The user stopped this answer. */
  stopped?: true
  toolCallId?: string
  toolName?: string
  isError?: boolean
  /** On the note that heads a history cut short. */
  historyTruncation?: { shown: number; total: number }
}
