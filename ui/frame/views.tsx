import type { ComponentType } from 'react'
import { atOnce, lazily } from '../controls/lazily'
import { HomeScreen } from '../home/home-screen'
import type { View } from '../store/views/views'

/** The panel of each view. Ways into a view are offered once its panel is here. */
export const VIEWS: Partial<Record<View, ComponentType>> = {
  home: atOnce(HomeScreen),
  chat: lazily(async () => (await import('./chat/chat-panel')).ChatPanel),
  sessions: lazily(async () => (await import('../sessions/session-panel')).SessionPanel),
  timeline: lazily(async () => (await import('../timeline/timeline')).Timeline),
  diff: lazily(async () => (await import('../diff/diff-viewer')).DiffViewer),
  settings: lazily(async () => (await import('../settings/settings-panel')).SettingsPanel),
  packages: lazily(async () => (await import('../packages/package-browser')).PackageBrowser),
  skills: lazily(async () => (await import('../skills/skills-panel')).SkillsPanel),
  diagnostics: lazily(
    async () => (await import('../diagnostics/diagnostics-panel')).DiagnosticsPanel,
  ),
  team: lazily(async () => (await import('./team/team-panel')).TeamPanel),
  notes: lazily(async () => (await import('../notes/notes-panel')).NotesPanel),
}
