import type { AgentEvent } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

const DELTAS = new Set<unknown>(['text_delta', 'thinking_delta', 'toolcall_delta'])

/**
 * Merges what arrives in the same chunk: text deltas, and each tool's reports of its output so far.
 * Unmerged, an agent that writes 100,000 a second would keep the page busy for a minute.
 */
export class EventJoiner {
  private waiting: AgentEvent[] = []

  constructor(private readonly emit: (event: AgentEvent) => void) {}

  take(event: AgentEvent): void {
    if (!isReport(event) && !deltaOf(event)) {
      this.flush()
      this.emit(event)
      return
    }
    // Tools report in turn, but a text goes on only from what came last.
    const place = isReport(event)
      ? this.waiting.findIndex((other) => isReport(other) && other.toolCallId === event.toolCallId)
      : this.waiting.length - 1
    const earlier = this.waiting[place]
    const joined = earlier && (isReport(event) ? joinReports : joinDeltas)(earlier, event)
    if (joined) this.waiting.splice(place, 1)
    this.waiting.push(joined ?? event)
  }

  /** Discards the pending events. */
  drop(): void {
    this.waiting = []
  }

  /** Emits the pending events; called at the end of a chunk. */
  flush(): void {
    for (let event = this.waiting.shift(); event; event = this.waiting.shift()) this.emit(event)
  }
}

const isReport = ({ type }: AgentEvent) => type === 'tool_execution_update'

/** The later report is all there is to know, but for what it leaves out. */
function joinReports(first: AgentEvent, second: AgentEvent): AgentEvent {
  const [before, after] = [resultOf(first), resultOf(second)]
  const { content } = hasText(after) ? after : before
  return { ...second, partialResult: { ...before, ...after, content } }
}

const resultOf = ({ partialResult }: AgentEvent) => (isRecord(partialResult) ? partialResult : {})

const hasText = ({ content }: Record<string, unknown>) =>
  Array.isArray(content) && content.some((block) => isRecord(block) && block.text)

function deltaOf({ type, assistantMessageEvent: update }: AgentEvent) {
  return type === 'message_update' &&
    isRecord(update) &&
    DELTAS.has(update.type) &&
    typeof update.delta === 'string'
    ? update
    : undefined
}

/** The later event supersedes the earlier one, except for the offset at which the text starts. */
function joinDeltas(first: AgentEvent, second: AgentEvent): AgentEvent | null {
  const [before, after] = [deltaOf(first), deltaOf(second)]
  if (!before || !after) return null
  if (before.type !== after.type || before.contentIndex !== after.contentIndex) return null
  const delta = `${before.delta}${after.delta}`
  const offset = before.offset === undefined ? {} : { offset: before.offset }
  return { ...second, assistantMessageEvent: { ...after, ...offset, delta } }
}
