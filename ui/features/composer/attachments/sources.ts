import {
  assertAttachmentSize,
  decodeTextAttachment,
  imageMimeTypeForFileName,
} from '../../../../shared/prompts/attachments'
import type { AttachmentContent } from '../../../../shared/types/files'
import { t } from '../../../i18n'
import type { AttachmentSource } from '../../../model/prompts/read-batch'

export const SUPPORTED_IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp']

export const pickedFile = (path: string): AttachmentSource => ({
  label: path,
  path,
  read: () => window.vellDesktop.files.readAttachment(path),
  failure: t('chat.attach.attachFailed'),
})

export const droppedFile = (file: File): AttachmentSource => ({
  label: file.name,
  path: window.vellDesktop.system.getPathForFile(file) || identityOf('drop', file.name, file),
  read: () => readDroppedAttachment(file),
  failure: t('chat.attach.attachFailed'),
})

export function pastedImage(file: File): AttachmentSource {
  const mimeType = file.type.toLowerCase()
  const subtype = mimeType.slice('image/'.length)
  const isNamed = file.name !== '' && file.name !== 'image.png'
  const name = isNamed ? file.name : `pasted-image.${subtype === 'jpeg' ? 'jpg' : subtype}`
  return {
    path: identityOf('clipboard', name, file),
    read: async () => {
      if (!mimeType.startsWith('image/')) throw new Error(t('chat.attach.onlyImagesPasted'))
      if (!SUPPORTED_IMAGE_EXTENSIONS.includes(subtype)) {
        throw new Error(t('chat.attach.unsupportedImageType', { mimeType }))
      }
      assertAttachmentSize(file.size)
      return imageAttachment(name, mimeType === 'image/jpg' ? 'image/jpeg' : mimeType, file)
    },
    failure: t('chat.attach.pasteFailed'),
  }
}

/** Tells apart what has no path of its own. */
const identityOf = (origin: string, name: string, { size, lastModified }: File) =>
  `${origin}://${name}-${size}-${lastModified}`

async function readDroppedAttachment(file: File): Promise<AttachmentContent> {
  assertAttachmentSize(file.size)
  const mimeType = imageMimeTypeForFileName(file.name)
  if (mimeType) return imageAttachment(file.name, mimeType, file)
  return {
    kind: 'text',
    name: file.name,
    content: decodeTextAttachment(await file.arrayBuffer()),
  }
}

const imageAttachment = async (
  name: string,
  mimeType: string,
  file: File,
): Promise<AttachmentContent> => ({
  kind: 'image',
  name,
  image: { type: 'image', mimeType, data: await readFileAsBase64(file) },
})

function readFileAsBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    const fail = () => reject(reader.error ?? new Error(t('chat.attach.readImageFailed')))
    reader.onerror = fail
    reader.onload = () => {
      const url = reader.result
      if (typeof url === 'string') resolve(url.slice(url.indexOf(',') + 1))
      else fail()
    }
    reader.readAsDataURL(file)
  })
}
