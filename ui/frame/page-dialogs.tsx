import type { ComponentType } from 'react'
import { NotePicker } from '../notes/note-picker'
import { CommandPalette } from '../palette/command-palette'
import { AppConfirmDialog } from './app-confirm-dialog'
import { ExtensionUiDialog } from './extension-dialogs'

export type PageDialog =
  | 'extension-ui'
  | 'linked-task-dialog'
  | 'confirm'
  | 'note-picker'
  | 'task-launcher'
  | 'command-palette'

/**
 * Mounted on every view; each draws itself when the store asks for it. Where several are open, the
 * later one lies on top, so keep them in the order of the names above.
 */
export const PAGE_DIALOGS: { [Name in PageDialog]?: ComponentType } = {
  'extension-ui': ExtensionUiDialog,
  confirm: AppConfirmDialog,
  'note-picker': NotePicker,
  'command-palette': CommandPalette,
}
