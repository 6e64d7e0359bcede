import { useAppStore } from '../store'

const IMAGE_PATH = /\.(png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i

export const isImagePath = (name: string): boolean => IMAGE_PATH.test(name)

export interface PreviewFile {
  name: string
  /** Absolute. */
  path: string
  relativePath: string
}

/** False when the user keeps the unsaved edits of the file shown. */
export function openFilePreview({ name, path, relativePath }: PreviewFile): Promise<boolean> {
  const kind = isImagePath(name) ? 'image' : 'code'
  return useAppStore.getState().setPreviewTarget({ kind, name, path, relativePath })
}
