import { stripInjectedPreamble } from '../../../shared/prompts/planning-prompt'

const LOCAL_ECHO_MAX = 50
const LOCAL_ECHO_TTL_MS = 5 * 60_000

// Echoes are compared without the preamble, which is stripped from the agent's messages.
const heard = stripInjectedPreamble

let echoes: { text: string; sentAt: number }[] = []

/** The agent echoes every prompt. The page has shown it already, and notes it to skip the echo. */
export function recordLocalEcho(text: string): void {
  echoes = [...echoes, { text: heard(text), sentAt: Date.now() }].slice(-LOCAL_ECHO_MAX)
}

/** A steering message is echoed only when read, so keep its entry from expiring in a long turn. */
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
