import {
  promptRanWithoutAgent,
  promptRefusal,
  promptResultRefusal,
} from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent, AgentRpcResponse } from '../../../shared/types/agent'

interface SentPrompt {
  /** The application's own command, not the user's. */
  isControl: boolean
  isAnswered: boolean
  /** A run or the reply has told how the prompt went. */
  isKnown: boolean
}

const RUNNING: SentPrompt = { isControl: false, isAnswered: true, isKnown: true }

/**
 * One engine reports the result of every prompt, in their order and often only after the run's end,
 * when the next prompt is on its way. A result that tells nothing new is left out, so that nobody
 * takes it for the next prompt's, and so is what it says about a control prompt.
 */
export class PromptResults {
  private awaited: SentPrompt[] = []

  /** The function it answers takes the reply, or nothing when none will come. */
  noteSent(isControl: boolean): (reply?: AgentRpcResponse) => void {
    const prompt: SentPrompt = { isControl, isAnswered: false, isKnown: false }
    this.awaited.push(prompt)
    return (reply) => {
      prompt.isAnswered = true
      if (promptRanWithoutAgent(reply)) prompt.isKnown = true
      // No result follows a command that failed.
      if (promptRefusal(reply)) this.awaited = this.awaited.filter((other) => other !== prompt)
    }
  }

  /** Answers the event as others are to see it, or null when it concerns nobody. */
  observe(event: AgentEvent): AgentEvent | null {
    if (event.type === 'agent_start') this.noteRun()
    if (event.type === 'command_output') return this.answersControlOnly() ? null : event
    if (event.type !== 'prompt_result') return event
    const prompt = this.takeOwner(event)
    return prompt?.isKnown === false && !prompt.isControl ? event : null
  }

  reset(): void {
    this.awaited = []
  }

  /** Whatever was sent before this run's prompt has ended, even where its result never came. */
  private noteRun(): void {
    const own = this.awaited.findLastIndex(({ isControl }) => !isControl)
    this.awaited = [RUNNING, ...this.awaited.slice(own + 1)]
  }

  private answersControlOnly(): boolean {
    const open = this.awaited.filter(({ isAnswered }) => !isAnswered)
    return open.length > 0 && open.every(({ isControl }) => isControl)
  }

  /**
   * A control prompt is served at once and may overtake the user's. Two successes say the same, so
   * the first is taken for the control prompt's; a refusal keeps its place in the order.
   */
  private takeOwner(result: AgentEvent): SentPrompt | undefined {
    const control = this.awaited.findIndex(({ isControl }) => isControl)
    const index = control === -1 || promptResultRefusal(result) ? 0 : control
    return this.awaited.splice(index, 1)[0]
  }
}
