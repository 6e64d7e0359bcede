import type { AgentEvent } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

const DELTAS = new Set<unknown>(['text_delta', 'thinking_delta', 'toolcall_delta'])

/**
 * Makes one event of the pieces of text that arrive together. A word at a time they go through one by
 * one; an agent that writes a hundred thousand a second would keep the page busy for a minute.
 */
export class DeltaJoiner {
  private waiting: AgentEvent | null = null

  constructor(private readonly emit: (event: AgentEvent) => void) {}

  take(event: AgentEvent): void {
    const joined = this.waiting && join(this.waiting, event)
    if (!joined) this.flush()
    if (joined || deltaOf(event)) this.waiting = joined ?? event
    else this.emit(event)
  }

  /** Nothing more is wanted of whoever wrote it. */
  drop(): void {
    this.waiting = null
  }

  /** Whatever came together has been taken. */
  flush(): void {
    const event = this.waiting
    this.waiting = null
    if (event) this.emit(event)
  }
}

function deltaOf({ type, assistantMessageEvent: update }: AgentEvent) {
  return type === 'message_update' &&
    isRecord(update) &&
    DELTAS.has(update.type) &&
    typeof update.delta === 'string'
    ? update
    : undefined
}

/** The later event knows all that the earlier one does, save where the text began. */
function join(first: AgentEvent, second: AgentEvent): AgentEvent | null {
  const [before, after] = [deltaOf(first), deltaOf(second)]
  if (!before || !after) return null
  if (before.type !== after.type || before.contentIndex !== after.contentIndex) return null
  const delta = `${before.delta}${after.delta}`
  const offset = before.offset === undefined ? {} : { offset: before.offset }
  return { ...second, assistantMessageEvent: { ...after, ...offset, delta } }
}
