import { setImmediate as afterReading, setTimeout as sleep } from 'node:timers/promises'

/** A drive that is asleep or out of reach may never answer, and each question keeps a thread. */
const PATIENCE_MS = 1000

async function outOfPatience(): Promise<undefined> {
  await sleep(PATIENCE_MS, undefined, { ref: false })
  // After a pause of ours the answer may be there, and is yet to be read.
  await afterReading()
}

interface Question<Answer> {
  answer: Promise<Answer>
  /** Undefined once it has been open for a second, for whoever asks then too. */
  inTime: Promise<Answer | undefined>
}

/** Puts a question about a path again only once the last has been answered. */
export function askOnce<Answer>(
  ask: (path: string) => Promise<Answer>,
): (path: string) => Question<Answer> {
  const open = new Map<string, Question<Answer>>()
  return (path) => {
    const known = open.get(path)
    if (known) return known
    const answer = ask(path).finally(() => open.delete(path))
    const question = { answer, inTime: Promise.race([answer, outOfPatience()]) }
    open.set(path, question)
    return question
  }
}
