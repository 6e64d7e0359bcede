import { t } from '../../i18n'
import type { Slice } from '../store'

export interface PreviewTarget {
  kind: 'code' | 'image'
  name: string
  /** Absolute. */
  path: string
  relativePath: string
}

export interface PreviewSlice {
  /** The file shown beside the chat. */
  previewTarget: PreviewTarget | null
  /** Grows when the file shown is opened again. */
  previewOpenings: number
  editorDirty: boolean
  /** False when the user keeps the unsaved edits of the file shown. */
  setPreviewTarget: (target: PreviewTarget | null) => Promise<boolean>
  setEditorDirty: (dirty: boolean) => void
  confirmDiscardEditorChanges: () => Promise<boolean>
}

export const createPreviewSlice: Slice<PreviewSlice> = (set, get) => ({
  previewTarget: null,
  previewOpenings: 0,
  editorDirty: false,
  setPreviewTarget: async (target) => {
    const { previewTarget: shown, confirmDiscardEditorChanges } = get()
    const isSameFile = target && target.kind === shown?.kind && target.path === shown.path
    if (isSameFile) {
      set({ previewTarget: target, previewOpenings: get().previewOpenings + 1 })
      return true
    }
    if (!(await confirmDiscardEditorChanges())) return false
    set({ previewTarget: target, editorDirty: false })
    return true
  },
  setEditorDirty: (editorDirty) => set({ editorDirty }),
  confirmDiscardEditorChanges: async () => {
    const { editorDirty, previewTarget, requestConfirm } = get()
    if (!editorDirty) return true
    const fileName = previewTarget?.name
    return requestConfirm({
      title: t('editorGuard.title'),
      message: fileName ? t('editorGuard.discardFile', { fileName }) : t('editorGuard.discard'),
      confirmLabel: t('editorGuard.discardButton'),
      cancelLabel: t('editorGuard.keepEditing'),
      danger: true,
    })
  },
})
