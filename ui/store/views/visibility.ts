import { useAppStore } from '../index'
import type { AppStore } from '../store'
import { isGlobalWorkflowOpen } from './workflows'

/** False behind another view: the chat and its side panels then neither fetch nor listen. */
export const isChatVisible = (state: AppStore): boolean =>
  state.currentView === 'chat' && !isGlobalWorkflowOpen(state)

/** Whether a file tree or a diff is on screen. */
export function isFileWatchDemanded(state: AppStore): boolean {
  if (isGlobalWorkflowOpen(state)) return false
  const { currentView, chatSidePanel } = state
  const showsFiles = chatSidePanel === 'files' || chatSidePanel === 'diff'
  return currentView === 'diff' || (currentView === 'chat' && showsFiles)
}

export const useChatVisible = (): boolean => useAppStore(isChatVisible)
export const useGlobalWorkflowOpen = (): boolean => useAppStore(isGlobalWorkflowOpen)
