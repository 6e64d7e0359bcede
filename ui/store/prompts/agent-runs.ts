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
  /** The prompt's turn has ended, so a late reply to it must not affect a later turn. */
  isSettled: () => boolean
}

/** `giveBack` restores the draft if the user leaves the chat and no agent ever read the prompt. */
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

/** Stops waiting for a run: a slash command handled the prompt, or the agent never read it. */
export function forgetPrompt({ isUnread }: { isUnread: boolean }): void {
  const memory = chatMemory()
  if (isUnread) memory.giveBackUnread = memory.latestPrompt?.giveBack ?? null
  memory.latestPrompt = null
}

/** The agent accepted the last prompt but has not started its run; an exit now would lose it. */
export const acceptedPromptAwaitsRun = (): boolean =>
  latestPromptAwaitsRun() && chatMemory().latestPrompt?.isAccepted === true
