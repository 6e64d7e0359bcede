import { isFailedAnswer } from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

/** How a run went: the end of a run doesn't say it, only the answers in it. */
export class LastAnswer {
  hasFailed = false

  observe({ type, message, messages }: AgentEvent): void {
    if (type === 'agent_start') this.hasFailed = false
    else if (type === 'message_end') this.note([message])
    else if (type === 'agent_end' && Array.isArray(messages)) this.note(messages)
  }

  private note(messages: unknown[]): void {
    const answer = messages.findLast((message) => isRecord(message) && message.role === 'assistant')
    if (answer) this.hasFailed = isFailedAnswer(answer)
  }
}
