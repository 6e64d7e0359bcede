import {
  promptRanWithoutAgent,
  promptRefusal,
  reportsNoAgentRun,
} from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent, AgentRpcResponse } from '../../../shared/types/agent'

/** Commands that may take long; all others are answered at once. */
const WORK = new Set(['prompt', 'compact', 'bash', 'fork', 'branch', 'clone', 'export_html'])

/** Tracks work that has no turn events, so that a busy agent is not mistaken for idle. */
export class OwedAnswers {
  /**
   * Unanswered commands by id, and whether a run will follow the reply. An entry stays after its
   * request has timed out.
   */
  private readonly unanswered = new Map<unknown, { awaitsRun: boolean }>()
  /** Accepted, and the run that will answer it hasn't begun. */
  private hasOpenPrompt = false
  /** A failed turn is about to begin anew. */
  private isRetrying = false
  private wasOwing = false

  constructor(private readonly onChange: () => void) {}

  get isOwing(): boolean {
    return this.unanswered.size > 0 || this.hasOpenPrompt || this.isRetrying
  }

  noteCommand(id: string, type: string): void {
    if (!WORK.has(type)) return
    this.unanswered.set(id, { awaitsRun: type === 'prompt' })
    this.tell()
  }

  observe(frame: AgentEvent): void {
    if (frame.type === 'agent_start' || frame.type === 'prompt_result') {
      this.hasOpenPrompt = false
      for (const command of this.unanswered.values()) command.awaitsRun = false
    }
    if (frame.type === 'auto_retry_start') this.isRetrying = true
    if (frame.type === 'agent_start' || frame.type === 'auto_retry_end') this.isRetrying = false
    if (frame.type === 'response') this.noteReply(frame as unknown as AgentRpcResponse)
    this.tell()
  }

  forget(): void {
    this.unanswered.clear()
    this.hasOpenPrompt = false
    this.isRetrying = false
    this.tell()
  }

  private noteReply(reply: AgentRpcResponse): void {
    if (this.unanswered.get(reply.id)?.awaitsRun) {
      this.hasOpenPrompt = !promptRefusal(reply) && !promptRanWithoutAgent(reply)
    }
    this.unanswered.delete(reply.id)
    if (reportsNoAgentRun(reply)) this.hasOpenPrompt = false
  }

  private tell(): void {
    if (this.isOwing === this.wasOwing) return
    this.wasOwing = this.isOwing
    this.onChange()
  }
}
