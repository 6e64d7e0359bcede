/**
 * Runs never overlap. Whoever asks during one gets the answer of the next, which all of them share: a
 * slow repository would never be shown if every change of a file began anew.
 */
export function oneAtATime<Answer>(run: () => Promise<Answer>): () => Promise<Answer> {
  let running: Promise<unknown> = Promise.resolve()
  let next: Promise<Answer> | null = null
  return () => {
    next ??= running.then(() => {
      next = null
      const started = run()
      running = started.catch(() => {})
      return started
    })
    return next
  }
}
