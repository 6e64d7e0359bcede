import type { AttachmentContent, ComposerAttachment } from '../../../shared/types/files'
import { formatIpcError } from '../../failures'

/** A file on its way into the composer. */
export interface AttachmentSource {
  /** Tells the user which of several files failed. */
  label?: string
  /** The attachment's identity: the same file is attached once. */
  path: string
  read: () => Promise<AttachmentContent>
  /** For a failure that says nothing itself. */
  failure: string
}

export interface AttachmentBatch {
  attachments: ComposerAttachment[]
  errors: string[]
}

/** One file after another; null as soon as nobody waits for the batch any more. */
export async function readAttachmentBatch(
  sources: AttachmentSource[],
  isBatchCurrent: () => boolean,
): Promise<AttachmentBatch | null> {
  const batch: AttachmentBatch = { attachments: [], errors: [] }
  for (const { label, path, read, failure } of sources) {
    try {
      batch.attachments.push({ ...(await read()), path })
    } catch (error) {
      const reason = error instanceof Error ? formatIpcError(error) : failure
      batch.errors.push(label === undefined ? reason : `${label}: ${reason}`)
    }
    if (!isBatchCurrent()) return null
  }
  return batch
}
