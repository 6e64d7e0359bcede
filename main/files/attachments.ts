/*
 * Turns a file into an attachment for a prompt: an image as base64, anything else as text.
 * Permission is settled before the file is examined, and type and size before its bytes are read.
 * The name alone decides between image and text.
 */
import { readFile, realpath, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { t } from '../../shared/i18n'
import {
  assertAttachmentSize,
  decodeTextAttachment,
  imageMimeTypeForFileName,
} from '../../shared/prompts/attachments'
import type { AttachmentContent } from '../../shared/types/files'
import { isPathWithin } from '../base/confinement'

/** The user's own picks may lie anywhere; all else must lie in the folder that the panels show. */
async function isPermitted(
  path: string,
  panelRoot: string | null,
  approvedPaths: ReadonlySet<string>,
): Promise<boolean> {
  // Compares the resolved path as text, so a pick counts for exactly that path.
  if (approvedPaths.has(path)) return true
  if (!panelRoot || !isPathWithin(path, panelRoot)) return false
  // A link inside the folder passes the check by name, so both ends are compared again with links
  // resolved. A file that doesn't exist fails here with the error of realpath.
  return isPathWithin(await realpath(path), await realpath(panelRoot))
}

export async function readAttachment(
  filePath: string,
  panelRoot: string | null,
  approvedPaths: ReadonlySet<string>,
): Promise<AttachmentContent> {
  const path = resolve(filePath)
  if (!(await isPermitted(path, panelRoot, approvedPaths))) {
    throw new Error(t('errors.attachments.pathNotPermitted'))
  }
  const stats = await stat(path)
  // Reading a pipe would wait for somebody to write into it.
  if (!stats.isFile()) throw new Error(t('errors.attachments.notText'))
  assertAttachmentSize(stats.size)
  const name = basename(path)
  const mimeType = imageMimeTypeForFileName(name)
  const bytes = await readFile(path)
  if (mimeType) {
    return {
      kind: 'image',
      name,
      image: { type: 'image', mimeType, data: bytes.toString('base64') },
    }
  }
  return { kind: 'text', name, content: decodeTextAttachment(bytes) }
}
