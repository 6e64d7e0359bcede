import type { ComponentType } from 'react'
import { lazily } from './lazily'
import type { PanePlacement } from './pane-layout'

interface Closable {
  onClose: () => void
}

/** What other areas place around the conversation, with what each is given. */
interface ChatPanes {
  /** Side panels, named as the store names them. */
  files: object
  diff: Closable
  tasks: Closable
  team: Closable
  history: Closable
  filePreview: object
  imagePreview: object
  review: { placement: PanePlacement }
  terminal: object
  fileSearch: { isOpen: boolean; onClose: () => void }
  council: object
  projectPicker: object
}

/** Whoever builds one of these enters it here; until then nothing of it is shown. */
export const CHAT_PANES: { [Name in keyof ChatPanes]?: ComponentType<ChatPanes[Name]> } = {
  history: lazily(
    async () => (await import('../sessions/session-history-panel')).SessionHistoryPanel,
  ),
  filePreview: lazily(async () => (await import('../files/preview/file-preview')).FilePreview),
  imagePreview: lazily(async () => (await import('../files/preview/image-viewer')).ImageViewer),
  projectPicker: lazily(
    async () => (await import('../composer/project-picker/project-picker')).ChatProjectPicker,
  ),
}
