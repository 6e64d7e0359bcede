import type { PreparedMessage } from './prepare-messages'

/** The classes by which a call and the result right below it are drawn as one box. */
export function joinClass(
  before: PreparedMessage | undefined,
  message: PreparedMessage | undefined,
  after: PreparedMessage | undefined,
): string {
  if (hangsOn(before, message)) return ' chat-hanging'
  return hangsOn(message, after) ? ' chat-answered' : ''
}

const hangsOn = (call: PreparedMessage | undefined, result: PreparedMessage | undefined) =>
  result?.role === 'toolResult' &&
  call?.toolCalls?.length === 1 &&
  call.toolCalls[0]?.id === result.toolCallId
