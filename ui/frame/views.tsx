import type { ComponentType } from 'react'
import { HomeScreen } from '../home/home-screen'
import { NotesPanel } from '../notes/notes-panel'
import { SessionPanel } from '../sessions/session-panel'
import type { View } from '../store/views/views'
import { Timeline } from '../timeline/timeline'
import { ChatPanel } from './chat-panel'

/** The panel of each view. Ways into a view are offered once its panel is here. */
export const VIEWS: Partial<Record<View, ComponentType>> = {
  home: HomeScreen,
  chat: ChatPanel,
  sessions: SessionPanel,
  timeline: Timeline,
  notes: NotesPanel,
}
