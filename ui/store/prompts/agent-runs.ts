import { chatMemory } from '../shown/chat-memory'

export function noteAgentRun(): void {
  const memory = chatMemory()
  if (memory.latestPrompt) memory.latestPrompt.hasRun = true
  memory.giveBackUnread = null
}

/** What has become of a prompt since it was sent. */
export interface PromptFate {
  /** An agent run has started. */
  hasRun: () => boolean
  /** Its turn is over, and what the agent still says about it concerns no later one. */
  isSettled: () => boolean
}

/** `giveBack` is for the case that no agent reads it and the chat is left. */
export function notePromptSent(giveBack: () => void): PromptFate {
  const prompt = { hasRun: false, isAccepted: false, giveBack }
  chatMemory().latestPrompt = prompt
  chatMemory().giveBackUnread = null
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

/** A command has answered the prompt, or nobody has read it: no run will follow. */
export function forgetPrompt({ isUnread }: { isUnread: boolean }): void {
  const memory = chatMemory()
  if (isUnread) memory.giveBackUnread = memory.latestPrompt?.giveBack ?? null
  memory.latestPrompt = null
}

/** An agent that ends now leaves a prompt behind that it had taken. */
export const acceptedPromptAwaitsRun = (): boolean =>
  latestPromptAwaitsRun() && chatMemory().latestPrompt?.isAccepted === true
