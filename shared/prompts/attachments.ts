import { t } from '../i18n'

const MAX_ATTACHMENT_MEGABYTES = 25
export const MAX_ATTACHMENT_BYTES = MAX_ATTACHMENT_MEGABYTES * 1024 * 1024
const NUL_CHARACTER = '\0'
const PDF_SIGNATURE = '%PDF-'
const IMAGE_MIME_BY_EXTENSION = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['avif', 'image/avif'],
  ['bmp', 'image/bmp'],
  ['ico', 'image/x-icon'],
])

/** Undefined for what can only be attached as text. */
export function imageMimeTypeForFileName(name: string): string | undefined {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? IMAGE_MIME_BY_EXTENSION.get(name.slice(dot + 1).toLowerCase()) : undefined
}

export function assertAttachmentSize(bytes: number): void {
  if (bytes > MAX_ATTACHMENT_BYTES) {
    throw new Error(t('errors.attachments.tooLarge', { limit: MAX_ATTACHMENT_MEGABYTES }))
  }
}

/** Text only: bytes of any other kind would reach the agent as noise. */
export function decodeTextAttachment(bytes: Uint8Array | ArrayBuffer): string {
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
