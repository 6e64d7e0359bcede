import { endedAnswer } from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent } from '../../../shared/types/agent'

/** How a run went: the end of a run doesn't say it, only the answers in it. */
export class LastAnswer {
  hasFailed = false

  observe(event: AgentEvent): void {
    if (event.type === 'agent_start') this.hasFailed = false
    const answer = endedAnswer(event)
    if (answer) this.hasFailed = answer.stopReason === 'error'
  }
}
