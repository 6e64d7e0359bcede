import type { ChatMessage } from '../../model/messages/types'

/** Enough of a message to know it again: a history that is loaded anew gives it a new id. */
export interface Landmark {
  role: ChatMessage['role']
  outline: string
  timestamp: number
}

const OUTLINE_LENGTH = 200

export function landmarkOf(message: Omit<ChatMessage, 'id'>): Landmark {
  return { role: message.role, outline: outlineOf(message), timestamp: message.timestamp }
}

function outlineOf({ content, thinking, toolCalls, toolCallId }: Omit<ChatMessage, 'id'>): string {
  if (toolCallId) return toolCallId
  const text = content.slice(0, OUTLINE_LENGTH).trimStart()
  return text || toolCalls?.[0]?.id || (thinking ?? '').slice(0, OUTLINE_LENGTH)
}

/** The message may have been written on since. Of several that begin alike, the nearest in time. */
export function findLandmark<Message extends ChatMessage>(
  messages: Message[],
  { role, outline, timestamp }: Landmark,
): Message | undefined {
  const distance = (message: ChatMessage) => Math.abs(message.timestamp - timestamp)
  return messages
    .filter((message) => message.role === role && outlineOf(message).startsWith(outline))
    .reduce<Message | undefined>(
      (nearest, message) => (nearest && distance(nearest) <= distance(message) ? nearest : message),
      undefined,
    )
}
