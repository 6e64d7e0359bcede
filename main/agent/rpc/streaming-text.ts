import { isAnswer } from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent, StreamingTextSnapshot } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

const STREAMED_TEXT_FIELDS = new Map<unknown, keyof StreamingTextSnapshot>([
  ['text_delta', 'content'],
  ['thinking_delta', 'thinking'],
])

const EMPTY: StreamingTextSnapshot = { content: '', thinking: '' }

/**
 * Keeps the text of the assistant message being streamed, and tells each delta where it
 * starts, so that the page notices when it missed one.
 */
export class StreamingTextTracker {
  private snapshotText = EMPTY

  observe(event: AgentEvent): void {
    if (
      (event.type === 'message_start' && isAnswer(event.message)) ||
      event.type === 'message_end' ||
      event.type === 'agent_end'
    ) {
      this.reset()
      return
    }
    const delta = event.assistantMessageEvent
    if (event.type !== 'message_update' || !isRecord(delta)) return
    const field = STREAMED_TEXT_FIELDS.get(delta.type)
    if (!field) return
    const text = this.snapshotText[field]
    delta.offset = text.length
    const added = typeof delta.delta === 'string' ? delta.delta : ''
    this.snapshotText = { ...this.snapshotText, [field]: text + added }
  }

  snapshot(): StreamingTextSnapshot {
    return this.snapshotText
  }

  reset(): void {
    this.snapshotText = EMPTY
  }
}
