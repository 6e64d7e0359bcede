import type { AgentEvent } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

const DELTAS = new Set<unknown>(['text_delta', 'thinking_delta', 'toolcall_delta'])

/**
 * Merges text deltas that arrive in the same chunk into one event. Unmerged, an agent that writes
 * 100,000 a second would keep the page busy for a minute.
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

  /** Discards the pending delta. */
  drop(): void {
    this.waiting = null
  }

  /** Emits the pending delta; called at the end of a chunk. */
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

/** The later event supersedes the earlier one, except for the offset at which the text starts. */
function join(first: AgentEvent, second: AgentEvent): AgentEvent | null {
  const [before, after] = [deltaOf(first), deltaOf(second)]
  if (!before || !after) return null
  if (before.type !== after.type || before.contentIndex !== after.contentIndex) return null
  const delta = `${before.delta}${after.delta}`
  const offset = before.offset === undefined ? {} : { offset: before.offset }
  return { ...second, assistantMessageEvent: { ...after, ...offset, delta } }
}
