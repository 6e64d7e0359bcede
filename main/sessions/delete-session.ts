/*
 * Tries the trash programs in turn and unlinks the file only when none succeeded and it still
 * exists. A failed unlink comes back as a result with its message, not as an exception.
 */
import { existsSync } from 'node:fs'
import { unlink } from 'node:fs/promises'
import type { SessionDeleteResult } from '../../shared/types/sessions'
import { runProcess } from '../base/run-process'

const TRASH_HELPERS: readonly [command: string, ...args: string[]][] = [['trash'], ['gio', 'trash']]
const TRASH_TIMEOUT_MS = 30_000

async function moveToTrash(path: string): Promise<boolean> {
  // A path that begins with a dash would be taken for an option; "--" ends the options.
  const target = path.startsWith('-') ? ['--', path] : [path]
  for (const [command, ...args] of TRASH_HELPERS) {
    const options = { timeoutMs: TRASH_TIMEOUT_MS, outlivesApp: true }
    // Null when the machine has no such program.
    const result = await runProcess(command, [...args, ...target], options).catch(() => null)
    if (result?.code === 0) return true
  }
  return false
}

/** To the trash where there is one, else away for good. */
export async function deleteSessionFile(
  path: string,
): Promise<Omit<SessionDeleteResult, 'replacementSessionPath'>> {
  // A file that is gone counts as trashed even if no helper exited with 0.
  if ((await moveToTrash(path)) || !existsSync(path)) return { ok: true, method: 'trash' }
  try {
    await unlink(path)
    return { ok: true, method: 'unlink' }
  } catch (error) {
    return { ok: false, method: 'unlink', error: (error as Error).message }
  }
}
