import type { GetStore } from '../store'

interface UnsentAnswer {
  text: string
  /** Whose message box takes it when the agent waits no longer; none for what may be a password. */
  workspaceId: string | null
}

/** What is being written in answer to an agent, by the id of its question. */
const unsent = new Map<string, UnsentAnswer>()

export const unsentAnswer = (questionId: string): string | undefined => unsent.get(questionId)?.text

export function keepAnswer(questionId: string, answer: UnsentAnswer): void {
  if (answer.text.trim() === '') unsent.delete(questionId)
  else unsent.set(questionId, answer)
}

/** For an answer on its way. The function that it gives back keeps the words after all. */
export function takeAnswer(questionId: string): () => void {
  const answer = unsent.get(questionId)
  unsent.delete(questionId)
  return () => {
    if (answer) unsent.set(questionId, answer)
  }
}

/** Nobody waits for an answer any more. */
export function returnAnswer(get: GetStore, questionId: string): void {
  const answer = unsent.get(questionId)
  unsent.delete(questionId)
  if (!answer || answer.workspaceId === null) return
  get().returnToComposer(answer.workspaceId, { text: answer.text, attachments: [] })
}
