import type { ComponentType } from 'react'
import { ChatPanel } from '../chat/panel/chat-panel'
import { NotesPanel } from '../notes/notes-panel'
import type { View } from '../store/views'
import { Timeline } from '../timeline/timeline'

/** The panel of each view. Ways into a view are offered once its panel is here. */
export const VIEWS: Partial<Record<View, ComponentType>> = {
  chat: ChatPanel,
  timeline: Timeline,
  notes: NotesPanel,
}
