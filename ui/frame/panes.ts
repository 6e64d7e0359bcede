import type { ComponentType } from 'react'
import { lazily } from '../controls/lazily'
import type { PanePlacement } from './chat/pane-layout'

interface Closable {
  onClose: () => void
}

/** What each is given. */
interface ChatPanes {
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

/** What can be placed around the conversation. Side panels go by the names that the store has. */
export const CHAT_PANES: { [Name in keyof ChatPanes]: ComponentType<ChatPanes[Name]> } = {
  council: lazily(async () => (await import('../features/council/council-panels')).CouncilPanels),
  diff: lazily<Closable>(async () => (await import('../features/diff/diff-viewer')).DiffViewer),
  history: lazily(
    async () => (await import('../features/sessions/session-history-panel')).SessionHistoryPanel,
  ),
  files: lazily(async () => (await import('../features/files/tree/file-tree')).FileTree),
  fileSearch: lazily(async () => (await import('../features/files/search/file-search')).FileSearch),
  filePreview: lazily(
    async () => (await import('../features/files/preview/file-preview')).FilePreview,
  ),
  imagePreview: lazily(
    async () => (await import('../features/files/preview/image-viewer')).ImageViewer,
  ),
  projectPicker: lazily(
    async () =>
      (await import('../features/composer/project-picker/project-picker')).ChatProjectPicker,
  ),
  team: lazily<Closable>(
    async () => (await import('../features/teams/log/team-member-panel')).TeamMemberPanel,
  ),
  tasks: lazily<Closable>(
    async () => (await import('../features/subagents/subagent-panel')).SubagentPanel,
  ),
  review: lazily(async () => (await import('../features/review/review-rail')).ReviewRail),
  terminal: lazily(async () => (await import('../features/terminal/terminal-panel')).TerminalPanel),
}
