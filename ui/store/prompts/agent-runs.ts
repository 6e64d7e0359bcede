import { sessionLoadGeneration } from '../shown/navigation'

let started = 0
let latestPrompt: { generation: number; runsAtSend: number; isAccepted: boolean } | null = null

export function noteAgentRun(): void {
  started++
}

/** What has become of a prompt since it was sent. */
export interface PromptFate {
  /** An agent run has started. */
  hasRun: () => boolean
  /** Its turn is over, and what the agent still says about it concerns no later one. */
  isSettled: () => boolean
}

export function notePromptSent(): PromptFate {
  const prompt = {
    generation: sessionLoadGeneration(),
    runsAtSend: started,
    isAccepted: false,
  }
  latestPrompt = prompt
  return {
    hasRun: () => started !== prompt.runsAtSend,
    isSettled: () => latestPrompt !== prompt,
  }
}

/** The last prompt went to the shown session, and no agent run has followed. */
export function latestPromptAwaitsRun(): boolean {
  return latestPrompt?.generation === sessionLoadGeneration() && latestPrompt.runsAtSend === started
}

export function notePromptAccepted(): void {
  if (latestPrompt) latestPrompt.isAccepted = true
}

/** A command has answered the prompt, or it was refused: no run will follow. */
export function forgetPrompt(): void {
  latestPrompt = null
}

/** An agent that ends now leaves a prompt behind that it had taken. */
export function acceptedPromptAwaitsRun(): boolean {
  return latestPromptAwaitsRun() && latestPrompt?.isAccepted === true
}
