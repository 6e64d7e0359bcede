import type { ComponentType } from 'react'
import { ChatProjectPicker } from '../composer/project-picker/project-picker'
import { FilePreview } from '../files/preview/file-preview'
import { ImageViewer } from '../files/preview/image-viewer'
import { SessionHistoryPanel } from '../sessions/session-history-panel'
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
  history: SessionHistoryPanel,
  filePreview: FilePreview,
  imagePreview: ImageViewer,
  projectPicker: ChatProjectPicker,
}
