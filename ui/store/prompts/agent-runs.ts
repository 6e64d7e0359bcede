import { chatMemory } from '../shown/chat-memory'

export function noteAgentRun(): void {
  const { latestPrompt } = chatMemory()
  if (latestPrompt) latestPrompt.hasRun = true
}

/** What has become of a prompt since it was sent. */
export interface PromptFate {
  /** An agent run has started. */
  hasRun: () => boolean
  /** Its turn is over, and what the agent still says about it concerns no later one. */
  isSettled: () => boolean
}

export function notePromptSent(): PromptFate {
  const prompt = { hasRun: false, isAccepted: false }
  chatMemory().latestPrompt = prompt
  return {
    hasRun: () => prompt.hasRun,
    isSettled: () => chatMemory().latestPrompt !== prompt,
  }
}

/** The last prompt went to the shown session, and no agent run has followed. */
export const latestPromptAwaitsRun = (): boolean => chatMemory().latestPrompt?.hasRun === false

export function notePromptAccepted(): void {
  const { latestPrompt } = chatMemory()
  if (latestPrompt) latestPrompt.isAccepted = true
}

/** A command has answered the prompt, or it was refused: no run will follow. */
export function forgetPrompt(): void {
  chatMemory().latestPrompt = null
}

/** An agent that ends now leaves a prompt behind that it had taken. */
export const acceptedPromptAwaitsRun = (): boolean =>
  latestPromptAwaitsRun() && chatMemory().latestPrompt?.isAccepted === true
