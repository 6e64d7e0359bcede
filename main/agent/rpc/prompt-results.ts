import { promptRanWithoutAgent, promptRefusal } from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent, AgentRpcResponse } from '../../../shared/types/agent'

interface SentPrompt {
  /** A run or the reply has told how the prompt went. */
  isKnown: boolean
}

/**
 * One engine reports the result of every prompt, in their order and often only after the run's end,
 * when the next prompt is on its way. A result that tells nothing new is marked as late, so that
 * nobody takes it for the next prompt's.
 */
export class PromptResults {
  private awaited: SentPrompt[] = []

  /** The function it answers takes the reply. */
  noteSent(): (reply: AgentRpcResponse) => void {
    const prompt: SentPrompt = { isKnown: false }
    this.awaited.push(prompt)
    return (reply) => {
      if (promptRanWithoutAgent(reply)) prompt.isKnown = true
      // No result follows a command that failed.
      if (promptRefusal(reply)) this.awaited = this.awaited.filter((other) => other !== prompt)
    }
  }

  observe(event: AgentEvent): AgentEvent {
    // Whatever was sent before this run has ended, even where its result never came.
    if (event.type === 'agent_start') this.awaited = [{ isKnown: true }]
    if (event.type !== 'prompt_result') return event
    return this.awaited.shift()?.isKnown === false ? event : { ...event, isLate: true }
  }

  reset(): void {
    this.awaited = []
  }
}
