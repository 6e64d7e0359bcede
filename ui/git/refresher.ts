/**
 * One load at a time. Who asks during one gets another after it: a slow repository would never be
 * shown if every change of a file began anew.
 */
export function createRefresher(load: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null
  let next: Promise<void> | null = null
  return function refresh(): Promise<void> {
    if (running) {
      next ??= running.then(() => {
        next = null
        return refresh()
      })
      return next
    }
    running = load().finally(() => {
      running = null
    })
    return running
  }
}
