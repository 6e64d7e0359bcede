import { readFile, realpath, stat } from 'node:fs/promises'
import { basename, extname, resolve } from 'node:path'
import { t } from '../../shared/i18n'
import type { AttachmentContent } from '../../shared/types/files'
import { isPathWithin } from '../sessions/session-roots'

const MAX_ATTACHMENT_MEGABYTES = 25
const MAX_ATTACHMENT_BYTES = MAX_ATTACHMENT_MEGABYTES * 1024 * 1024
const NUL_CHARACTER = '\0'
const PDF_SIGNATURE = '%PDF-'
const IMAGE_MIME_BY_EXTENSION = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.avif', 'image/avif'],
  ['.bmp', 'image/bmp'],
  ['.ico', 'image/x-icon'],
])

/** Text only: bytes of any other kind would reach the agent as noise. */
export function decodeTextAttachment(bytes: Uint8Array): string {
  const refuse = () => new Error(t('errors.attachments.notText'))
  let text: string
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw refuse()
  }
  if (text.includes(NUL_CHARACTER) || text.startsWith(PDF_SIGNATURE)) throw refuse()
  return text
}

/** The user's own picks may lie anywhere; all else must lie in the folder that the panels show. */
async function isPermitted(
  path: string,
  panelRoot: string | null,
  approvedPaths: ReadonlySet<string>,
): Promise<boolean> {
  if (approvedPaths.has(path)) return true
  if (!panelRoot || !isPathWithin(path, panelRoot)) return false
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
  if ((await stat(path)).size > MAX_ATTACHMENT_BYTES) {
    throw new Error(t('errors.attachments.tooLarge', { limit: MAX_ATTACHMENT_MEGABYTES }))
  }
  const name = basename(path)
  const mimeType = IMAGE_MIME_BY_EXTENSION.get(extname(name).toLowerCase())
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
