import { readFileSync } from 'node:fs'
import { constants } from 'node:os'

const LOOK_MS = 1000

/** As the system gives it to whoever waits for a process: its exit code, and the signal that ended it. */
const fromStatus = (status) => [status >> 8, status & 127]

/**
 * A drive out of reach can hold a thread of a process that has ended. The system then tells nobody
 * of the end until the drive is back, but shows it.
 */
function shownEnd(pid) {
  try {
    const [state, ...rest] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop().split(' ')
    return state === 'Z' ? fromStatus(Number(rest.pop())) : undefined
  } catch {
    return undefined
  }
}

/** Waits for the end of an application that we have started, and answers with which code to end too. */
export function ended(child) {
  return new Promise((resolve) => {
    const finish = (code, signal) => {
      clearInterval(looks)
      // SIGTERM is an end that somebody asked for, maybe the application itself; others are crashes.
      resolve(signal && signal !== constants.signals.SIGTERM ? 128 + signal : code)
    }
    const looks = setInterval(() => {
      const end = shownEnd(child.pid)
      if (end) finish(...end)
    }, LOOK_MS)
    child.once('exit', (code, signal) => finish(code ?? 0, constants.signals[signal]))
  })
}
