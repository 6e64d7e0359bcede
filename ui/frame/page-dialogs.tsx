import type { ComponentType } from 'react'
import { lazily } from '../controls/lazily'

/**
 * Mounted on every view; each draws itself when the store asks for it. Where several are open, the
 * later one lies on top. Their code loads right after the first view's, so what only some of them
 * need loads on its own.
 */
export const PAGE_DIALOGS: Record<string, ComponentType> = {
  'extension-ui': lazily(async () => (await import('./extension-dialogs')).ExtensionUiDialog),
  'linked-task-dialog': lazily(
    async () => (await import('../features/git/linked-tasks/linked-task-dialog')).LinkedTaskDialog,
  ),
  'task-launcher': lazily(
    async () => (await import('../features/mission-control/task-launcher')).TaskLauncher,
  ),
  confirm: lazily(async () => (await import('./app-confirm-dialog')).AppConfirmDialog),
  'note-picker': lazily(async () => (await import('../features/notes/note-picker')).NotePicker),
  'command-palette': lazily(
    async () => (await import('../features/palette/command-palette')).CommandPalette,
  ),
}
