/** A drive that is asleep or out of reach may never answer, and each question keeps a thread. */
const PATIENCE_MS = 1000

interface Question<Answer> {
  answer: Promise<Answer>
  /** Undefined once it has been open for so long, for whoever asks then too. */
  inTime: (patienceMs?: number) => Promise<Answer | undefined>
}

function openQuestion<Answer>(answer: Promise<Answer>): Question<Answer> {
  const askedAt = performance.now()
  const inTime = (patienceMs = PATIENCE_MS) =>
    new Promise<Answer | undefined>((resolve, reject) => {
      // After a pause of ours the answer may be there, and is yet to be read.
      const giveUp = () => setImmediate(resolve, undefined)
      const timer = setTimeout(giveUp, askedAt + patienceMs - performance.now()).unref()
      answer.finally(() => clearTimeout(timer)).then(resolve, reject)
    })
  return { answer, inTime }
}

/** Puts a question about a path again only once the last has been answered. */
export function askOnce<Answer>(
  ask: (path: string) => Promise<Answer>,
): (path: string) => Question<Answer> {
  const open = new Map<string, Question<Answer>>()
  return (path) => {
    const known = open.get(path)
    if (known) return known
    const question = openQuestion(ask(path).finally(() => open.delete(path)))
    open.set(path, question)
    return question
  }
}
