import { randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Json, readJson, writeJson } from './files'

const POLL_MS = 100

/**
 * Puts a request into a folder that the application watches, and waits for the answer beside it.
 * The application takes a request away that it won't answer.
 */
export async function askApplication(
  folder: string,
  content: Json,
  { signal, longestWaitMs }: { signal: AbortSignal; longestWaitMs: number },
): Promise<Json | 'refused' | 'late'> {
  const id = randomUUID()
  const request = join(folder, `${id}.request.json`)
  const response = join(folder, `${id}.response.json`)
  const end = Date.now() + longestWaitMs
  writeJson(request, { id, ...content })
  try {
    while (Date.now() < end) {
      // Looked at first: a request may also go once its answer is there.
      const isWaiting = existsSync(request)
      const answer = readJson(response)
      if (answer) return answer
      if (!isWaiting) return 'refused'
      await pause(POLL_MS, undefined, { signal })
    }
    return 'late'
  } finally {
    rmSync(request, { force: true })
    rmSync(response, { force: true })
  }
}
