import type { ComponentType } from 'react'
import { atOnce, lazily } from '../controls/lazily'
import { HomeScreen } from '../features/home/home-screen'
import type { View } from '../store/views/views'

/** The panel of each view. */
export const VIEWS: Record<View, ComponentType> = {
  home: atOnce(HomeScreen),
  chat: lazily(async () => (await import('./chat/chat-panel')).ChatPanel),
  sessions: lazily(async () => (await import('../features/sessions/session-panel')).SessionPanel),
  timeline: lazily(async () => (await import('../features/timeline/timeline')).Timeline),
  diff: lazily(async () => (await import('../features/diff/diff-viewer')).DiffViewer),
  settings: lazily(async () => (await import('../features/settings/settings-panel')).SettingsPanel),
  packages: lazily(
    async () => (await import('../features/packages/package-browser')).PackageBrowser,
  ),
  skills: lazily(async () => (await import('../features/skills/skills-panel')).SkillsPanel),
  diagnostics: lazily(
    async () => (await import('../features/diagnostics/diagnostics-panel')).DiagnosticsPanel,
  ),
  team: lazily(async () => (await import('./team/team-panel')).TeamPanel),
  'mission-control': lazily(
    async () => (await import('../features/mission-control/mission-control')).MissionControl,
  ),
  notes: lazily(async () => (await import('../features/notes/notes-panel')).NotesPanel),
}
