import { randomBytes } from 'node:crypto'
import { type FileHandle, open, rename, rm } from 'node:fs/promises'
import { retryWhileBusy } from '../../shared/busy-file'
import { processExists } from './processes'

/** The process that writes is part of the name, so that what a killed one left can be told. */
export const temporarySuffix = () => `.${process.pid}-${randomBytes(4).toString('hex')}.tmp`
const LEFTOVER = /\.(\d+)-[0-9a-f]{8}\.tmp$/

export function isLeftover(fileName: string): boolean {
  const pid = Number(LEFTOVER.exec(fileName)?.[1])
  return pid > 0 && !processExists(pid)
}

/** Whoever reads the path finds the old content or the new, whatever fails on the way. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  temporary: string,
  prepare?: (file: FileHandle) => Promise<void>,
  mode?: number,
): Promise<void> {
  const file = await open(temporary, 'wx', mode)
  try {
    try {
      await prepare?.(file)
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await retryWhileBusy(() => rename(temporary, path))
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
