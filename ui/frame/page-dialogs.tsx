import type { ComponentType } from 'react'
import { lazily } from './lazily'

export type PageDialog =
  | 'extension-ui'
  | 'linked-task-dialog'
  | 'confirm'
  | 'note-picker'
  | 'task-launcher'
  | 'command-palette'

/**
 * Mounted on every view; each draws itself when the store asks for it. Where several are open, the
 * later one lies on top, so keep them in the order of the names above. Their code loads right after
 * the first view's, so what only some of them need loads on its own.
 */
export const PAGE_DIALOGS: { [Name in PageDialog]?: ComponentType } = {
  'extension-ui': lazily(async () => (await import('./extension-dialogs')).ExtensionUiDialog),
  confirm: lazily(async () => (await import('./app-confirm-dialog')).AppConfirmDialog),
  'note-picker': lazily(async () => (await import('../notes/note-picker')).NotePicker),
  'command-palette': lazily(
    async () => (await import('../palette/command-palette')).CommandPalette,
  ),
}
