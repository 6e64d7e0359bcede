import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { retryWhileBusySync } from '../../../shared/busy-file'

export type Json = Record<string, unknown>

/** The object a file holds, or null while there is none that can be read. */
export function readJson(path: string): Json | null {
  try {
    const value = JSON.parse(readFileSync(path, 'utf8'))
    return value && typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

/** The application reads a file as soon as it sees it, so it has to appear whole. */
export function writeJson(path: string, value: unknown): void {
  const temporary = `${path}.${process.pid}.tmp`
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`)
  retryWhileBusySync(() => renameSync(temporary, path))
}
