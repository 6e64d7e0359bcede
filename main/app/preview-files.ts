import { stat } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { untilAnswer } from '../base/silent-drive'
import { isLocalFileUrl } from './preview-rules'

/** A page may load files without end. */
const MAX_FILES = 1000
/** What was written just now may be half of it. */
const SETTLE_MS = 300
const GONE = 0
/** With the time or a random number in its address, a page may load a file anew by itself. */
const RELOADED_BY_PAGE = /\?(.*=)?(1\d{12}|0\.\d{9})/
/** It gets this long to do so, and longer once it has: many pages load the file only once. */
const FIRST_RELOAD_MS = 20_000
const NEXT_RELOAD_MS = 65_000

const writtenAt = (path: string): Promise<number> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => GONE,
  )

/**
 * What the open preview is made of, with when each file had been written as it was loaded, and until
 * when it is left to the page.
 */
let shown = { folder: '', files: new Map<string, { loaded: number; leftUntil: number }>() }

/** Begins with a new preview; answers what is to be told of each address before that is loaded. */
export function followPreview(folder: string): (address: string) => Promise<void> {
  const files: typeof shown.files = new Map()
  shown = { folder, files }
  return async (address) => {
    if (!isLocalFileUrl(address)) return
    const path = fileURLToPath(address)
    const loaded = await writtenAt(path)
    const isKnown = files.has(path)
    const patience = isKnown ? NEXT_RELOAD_MS : FIRST_RELOAD_MS
    const leftUntil = RELOADED_BY_PAGE.test(address) ? Date.now() + patience : 0
    if (isKnown || files.size < MAX_FILES) files.set(path, { loaded, leftUntil })
  }
}

/** Whether a file of the open preview was written anew. That is told once: the preview is then loaded again. */
export async function isPreviewOutdated(): Promise<boolean> {
  const { folder, files } = shown
  if (files.size === 0) return false
  await untilAnswer(folder)
  const times = await Promise.all(
    [...files].map(async ([path, { loaded, leftUntil }]) => ({
      loaded,
      latest: Date.now() < leftUntil ? GONE : await writtenAt(path),
    })),
  )
  const isSettled = times.every(({ latest }) => Math.abs(Date.now() - latest) > SETTLE_MS)
  // A build may take a file away long before it brings the new one.
  const isNewer = times.some(({ loaded, latest }) => latest !== loaded && latest !== GONE)
  const [page] = times
  if (!isSettled || !isNewer || page?.latest === GONE) return false
  files.clear()
  return true
}
