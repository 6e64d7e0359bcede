import { mapWithConcurrency } from '../base/map-with-concurrency'
import type { SessionFile } from './session-folders'
import { readSessionMetadataCached, type SessionMetadata } from './session-metadata'

const READ_CONCURRENCY = 24

export interface DatedSession<File> {
  file: File
  metadata: SessionMetadata
  usedAt: number
}

async function readDated<File extends SessionFile>(file: File): Promise<DatedSession<File>> {
  const metadata = await readSessionMetadataCached(file.path, file.modifiedAt)
  return { file, metadata, usedAt: Math.min(metadata.usedAt ?? Infinity, file.modifiedAt) }
}

export const lastWrittenFirst = <File extends SessionFile>(files: File[]): File[] =>
  files.toSorted((a, b) => b.modifiedAt - a.modifiedAt)

/**
 * By the time of the last work in them. No session is newer than its file, so files are read only
 * as far as the order needs it; as many as the caller expects to take are read at once.
 */
export async function* lastUsedFirst<File extends SessionFile>(files: File[], expected = 1) {
  const unread = lastWrittenFirst(files)
  const dated: DatedSession<File>[] = []
  let taken = 0
  while (unread.length + dated.length > 0) {
    if (dated[0] && dated[0].usedAt >= (unread[0]?.modifiedAt ?? -Infinity)) {
      taken++
      yield dated.shift()!
      continue
    }
    const next = unread.splice(0, Math.max(1, expected - taken))
    dated.push(...(await mapWithConcurrency(next, READ_CONCURRENCY, readDated)))
    dated.sort((a, b) => b.usedAt - a.usedAt)
  }
}
