import {
  promptRanWithoutAgent,
  promptRefusal,
  reportsNoAgentRun,
} from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent, AgentRpcResponse } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { awakeTimeout } from '../../base/awake-timeout'

/** Commands that may take long; all others are answered at once. */
const WORK = new Set(['prompt', 'compact', 'bash', 'fork', 'branch', 'clone', 'export_html'])

/** Commands that end whatever the session does, even a retry, of whose end not every agent tells. */
const STOPS = new Set(['abort', 'fork', 'branch', 'clone'])

/** Only after a run has failed does an agent say that it tries again. */
export const RETRY_PATIENCE_MS = 500

interface OwedAnswersHost {
  onChange(): void
  /** Whether the run that ends has failed. */
  hasRunFailed(): boolean
  /** A retry that was announced won't come. */
  onRetryStopped(): void
}

/** Tracks work that has no turn events, so that a busy agent is not mistaken for idle. */
export class OwedAnswers {
  /**
   * Unanswered commands by id, and whether a run will follow the reply. An entry stays after its
   * request has timed out.
   */
  private readonly unanswered = new Map<unknown, { awaitsRun: boolean }>()
  private readonly unansweredStops = new Set<unknown>()
  /** Accepted, and the run that will answer it hasn't begun. */
  private hasOpenPrompt = false
  /** A failed run may be tried again, or will be. Meanwhile the agent's state tells of no run. */
  private retry: 'possible' | 'announced' | null = null
  private cancelPatience = () => {}
  private wasOwing = false

  constructor(private readonly host: OwedAnswersHost) {}

  get isOwing(): boolean {
    return this.unanswered.size > 0 || this.hasOpenPrompt || this.retry !== null
  }

  noteCommand(id: string, type: string): void {
    if (STOPS.has(type)) this.unansweredStops.add(id)
    if (!WORK.has(type)) return
    this.unanswered.set(id, { awaitsRun: type === 'prompt' })
    this.tell()
  }

  observe(frame: AgentEvent): void {
    if (frame.type === 'agent_start' || frame.type === 'prompt_result') {
      this.hasOpenPrompt = false
      for (const command of this.unanswered.values()) command.awaitsRun = false
    }
    if (frame.type === 'agent_end' && this.host.hasRunFailed()) this.awaitRetry()
    if (frame.type === 'auto_retry_start') this.setRetry('announced')
    if (frame.type === 'agent_start' || frame.type === 'auto_retry_end') this.setRetry(null)
    if (frame.type === 'response') this.noteReply(frame as unknown as AgentRpcResponse)
    this.tell()
  }

  forget(): void {
    this.unanswered.clear()
    this.unansweredStops.clear()
    this.hasOpenPrompt = false
    this.setRetry(null)
    this.tell()
  }

  private noteReply(reply: AgentRpcResponse): void {
    if (this.unanswered.get(reply.id)?.awaitsRun) {
      this.hasOpenPrompt = !promptRefusal(reply) && !promptRanWithoutAgent(reply)
    }
    this.unanswered.delete(reply.id)
    if (reportsNoAgentRun(reply)) this.hasOpenPrompt = false
    const isCancelled = isRecord(reply.data) && reply.data.cancelled === true
    const isDone = reply.success && !isCancelled
    if (this.unansweredStops.delete(reply.id) && isDone) this.stopRetry()
  }

  private awaitRetry(): void {
    this.setRetry('possible')
    this.cancelPatience = awakeTimeout(() => {
      this.setRetry(null)
      this.tell()
    }, RETRY_PATIENCE_MS)
  }

  private stopRetry(): void {
    const wasAnnounced = this.retry === 'announced'
    this.setRetry(null)
    if (wasAnnounced) this.host.onRetryStopped()
  }

  private setRetry(retry: typeof this.retry): void {
    this.cancelPatience()
    this.retry = retry
  }

  private tell(): void {
    if (this.isOwing === this.wasOwing) return
    this.wasOwing = this.isOwing
    this.host.onChange()
  }
}
