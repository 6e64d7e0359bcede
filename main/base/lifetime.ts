import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../../shared/values'
import { appLog } from './app-log'

interface Living {
  name: string
  end: () => unknown
}

/** Nobody may keep the application from ending. */
const PATIENCE_MS = 5000

const living = new Set<Living>()

/**
 * Whoever starts something that must end with the application says so here, when it starts.
 * Answers how to take that back once it has ended by itself.
 */
export function endsWithApp(name: string, end: () => unknown): () => void {
  const entry = { name, end }
  living.add(entry)
  return () => void living.delete(entry)
}

let isEnding = false

/** Whoever would leave something half done no longer begins it. */
export const isAppEnding = (): boolean => isEnding

/** What still lives, oldest first. */
export const stillLiving = (): string[] => [...living].map(({ name }) => name)

/** Ends all in reverse order, each after the one before; a failure keeps nobody else alive. */
export async function endAll(): Promise<void> {
  isEnding = true
  for (;;) {
    const last = [...living].at(-1)
    if (!last) return
    living.delete(last)
    try {
      const isLate = await Promise.race([
        Promise.resolve(last.end()).then(() => false),
        sleep(PATIENCE_MS, true, { ref: false }),
      ])
      if (isLate) appLog.warn('app', `${last.name} did not end in time`)
    } catch (error) {
      appLog.warn('app', `Could not end ${last.name}: ${messageOf(error)}`)
    }
  }
}

let hasEnded = false

/** What started now would outlive the application. */
export const hasAppEnded = (): boolean => hasEnded

/** Ends all for the last time. */
export async function endApp(): Promise<void> {
  await endAll()
  hasEnded = true
}
