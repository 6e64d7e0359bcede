import { stripInjectedPreamble } from '../../../shared/prompts/planning-prompt'

const LOCAL_ECHO_MAX = 50
const LOCAL_ECHO_TTL_MS = 5 * 60_000

// As the repeat is read.
const heard = stripInjectedPreamble

let echoes: { text: string; sentAt: number }[] = []

/** The agent repeats every prompt it gets; the page shows its own at once and awaits the repeat here. */
export function recordLocalEcho(text: string): void {
  echoes = [...echoes, { text: heard(text), sentAt: Date.now() }].slice(-LOCAL_ECHO_MAX)
}

/** What waits in a long turn is repeated only once that has been read. */
export function renewLocalEchoes(waiting: unknown[]): void {
  for (const text of waiting) {
    const echo = typeof text === 'string' && echoes.findLast((known) => known.text === heard(text))
    if (echo) echo.sentAt = Date.now()
  }
}

export function consumeLocalEcho(text: string): boolean {
  const oldest = Date.now() - LOCAL_ECHO_TTL_MS
  const index = echoes.findIndex((echo) => echo.text === heard(text) && echo.sentAt >= oldest)
  if (index >= 0) echoes.splice(index, 1)
  return index >= 0
}
