/**
 * Describes the messages that make up a conversation, and reduces them to plain text or to a rough
 * size. A message is told apart by its `role` and a block by its `type`. A summary has no
 * `content`, so both functions must check for it before they go through blocks.
 */
export interface TextBlock {
  type: 'text'
  text: string
}
interface ThinkingBlock {
  type: 'thinking'
  thinking: string
}
export interface ToolCallBlock {
  type: 'toolCall'
  id: string
  name: string
  arguments: Record<string, unknown>
}
export interface ImageBlock {
  type: 'image'
  mimeType: string
  data: string
}

export interface UserMessage {
  role: 'user'
  content: (TextBlock | ImageBlock)[]
  timestamp: number
}

interface Usage {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
}

export interface AssistantMessage {
  role: 'assistant'
  content: (TextBlock | ThinkingBlock | ToolCallBlock)[]
  provider: string
  model: string
  usage: Usage
  /**
   * `stop` marks a finished answer: background work takes any other value, or none, as a failure.
   */
  stopReason?: 'stop' | 'toolUse' | 'aborted' | 'error'
  errorMessage?: string
  timestamp: number
}

export interface ToolResultMessage {
  role: 'toolResult'
  toolCallId: string
  toolName: string
  content: TextBlock[]
  details?: unknown
  isError: boolean
  timestamp: number
}

/** Stands in the agent's memory for the messages that a compaction took out. */
interface SummaryMessage {
  role: 'compactionSummary'
  summary: string
  timestamp: number
}

export type Message = UserMessage | AssistantMessage | ToolResultMessage | SummaryMessage

/**
 * Blocks are joined with nothing between them, and those that are not text add nothing. A message
 * that only calls tools therefore gives an empty text.
 */
export function messageText(message: Message): string {
  if (message.role === 'compactionSummary') return message.summary
  return message.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
}

/** No model counts tokens here, so four characters stand for one. */
export function estimateTokens(messages: Message[]): number {
  let characters = 0
  for (const message of messages) {
    if (message.role === 'compactionSummary') characters += message.summary.length
    else {
      for (const block of message.content) {
        if (block.type === 'text') characters += block.text.length
        else if (block.type === 'thinking') characters += block.thinking.length
        else if (block.type === 'toolCall') characters += JSON.stringify(block.arguments).length
      }
    }
  }
  // Rounded up, so 5 characters make 2 tokens, and only an empty count gives 0.
  return Math.ceil(characters / 4)
}
