import type { ChatWidth } from '../../../shared/types/settings'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'

export const useChatWidth = (): ChatWidth => useAppStore((state) => settingOf(state, 'chatWidth'))

/** The column that the conversation and the composer share. */
export const messageColumnClass = (width: ChatWidth): string =>
  width === 'full' ? 'chat-column chat-column-full' : 'chat-column'
