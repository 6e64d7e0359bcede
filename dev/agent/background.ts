import type { Agent } from './agent'
import { messageText } from './messages'

/** Starts what the extensions do beside the conversation. Answers how to end the agent with it. */
export function startBackground(agent: Agent): () => Promise<void> {
  const ending = new AbortController()
  const { signal } = ending
  const prompt = async (text: string) => {
    await agent.whenIdle()
    signal.throwIfAborted()
    await agent.start({ text })
    const answer = agent.lastAnswer()
    if (answer?.stopReason !== 'stop') {
      throw new Error(answer?.errorMessage ?? 'There was no answer')
    }
    return messageText(answer)
  }
  const works = agent.toolbox.works.map((work) =>
    work({ signal, prompt }).catch((error) => console.error(error)),
  )
  return async () => {
    ending.abort()
    await agent.close()
    await Promise.all(works)
  }
}
