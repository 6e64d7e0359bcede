import { useAppStore } from '../store'
import { sidePanelHidesPreview } from '../store/views/views'

const IMAGE_PATH = /\.(png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i

const isImagePath = (name: string): boolean => IMAGE_PATH.test(name)

export interface PreviewFile {
  name: string
  /** Absolute. */
  path: string
  relativePath: string
}

/** False when the user keeps the unsaved edits of the file shown. */
export async function openFilePreview({ name, path, relativePath }: PreviewFile): Promise<boolean> {
  const { setPreviewTarget, setChatSidePanel } = useAppStore.getState()
  const kind = isImagePath(name) ? 'image' : 'code'
  if (!(await setPreviewTarget({ kind, name, path, relativePath }))) return false
  // Behind the diff or the history, the file would open unseen.
  if (sidePanelHidesPreview(useAppStore.getState().chatSidePanel)) await setChatSidePanel(null)
  return true
}
