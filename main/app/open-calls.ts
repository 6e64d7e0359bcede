import { setTimeout as sleep } from 'node:timers/promises'

const PATIENCE_MS = 1000
const LOOK_MS = 20
/** Calls for files and look-ups of names, which keep a thread each. */
const CALL = /^(FSReq|GetAddrInfo|GetNameInfo)/

/** Gives what is still under way a moment. False when something is left, such as on a drive out of reach. */
export async function callsAreAnswered(): Promise<boolean> {
  const end = performance.now() + PATIENCE_MS
  while (process.getActiveResourcesInfo().some((name) => CALL.test(name))) {
    if (performance.now() > end) return false
    await sleep(LOOK_MS)
  }
  return true
}

/** Any other way to end a process waits for its threads. */
export function endAtOnce(): void {
  process.removeAllListeners('SIGTERM')
  process.kill(process.pid, 'SIGTERM')
}
