import { sessionLoadGeneration } from '../shown/navigation'

let started = 0
let latestPrompt: { generation: number; runsAtSend: number; isAccepted: boolean } | null = null

export function noteAgentRun(): void {
  started++
}

/** The answer tells whether an agent run has started since. */
export function notePromptSent(): () => boolean {
  const runsAtSend = started
  latestPrompt = { generation: sessionLoadGeneration(), runsAtSend, isAccepted: false }
  return () => started !== runsAtSend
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
