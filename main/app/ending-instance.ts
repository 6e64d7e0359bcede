import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { processExists } from '../base/processes'

const FILE_NAME = 'quitting.pid'
/** No quit takes longer; after that the number may belong to another process. */
const LONGEST_QUIT_MS = 20_000
const POLL_MS = 50

/** Leaves word that this instance opens no window any more. */
export function announceQuit(dataDir: string): void {
  const path = join(dataDir, FILE_NAME)
  try {
    writeFileSync(path, String(process.pid))
  } catch {
    // The next start then finds a running instance, and has to be repeated.
    return
  }
  // All is done then, but a drive out of reach may yet keep the process.
  process.once('exit', () => {
    app.releaseSingleInstanceLock()
    rmSync(path, { force: true })
  })
}

function isRunning(pid: number): boolean {
  // In a container every start may get the same number.
  return pid !== process.pid && processExists(pid)
}

/** A start during a quit waits for its end: both write the same files, and the old one opens nothing. */
export function waitForEndingInstance(dataDir: string): void {
  const path = join(dataDir, FILE_NAME)
  const clock = new Int32Array(new SharedArrayBuffer(4))
  try {
    const pid = Number.parseInt(readFileSync(path, 'utf8'), 10)
    const announcedAt = statSync(path).mtimeMs
    // Either way: a clock set back since then must not make it a quit of hours.
    const isRecent = () => Math.abs(Date.now() - announcedAt) < LONGEST_QUIT_MS
    // Nothing else runs yet that could be held up.
    while (pid > 0 && existsSync(path) && isRunning(pid) && isRecent()) {
      Atomics.wait(clock, 0, 0, POLL_MS)
    }
    rmSync(path, { force: true })
  } catch {
    // None has left word.
  }
}
