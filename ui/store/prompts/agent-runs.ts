import { sessionLoadGeneration } from '../sessions/navigation'

let started = 0
let latestPrompt: { generation: number; runsAtSend: number } | null = null

export function noteAgentRun(): void {
  started++
}

/** The answer tells whether an agent run has started since. */
export function notePromptSent(): () => boolean {
  const runsAtSend = started
  latestPrompt = { generation: sessionLoadGeneration(), runsAtSend }
  return () => started !== runsAtSend
}

/** The last prompt went to the shown session, and no agent run has followed. */
export function latestPromptAwaitsRun(): boolean {
  return latestPrompt?.generation === sessionLoadGeneration() && latestPrompt.runsAtSend === started
}
