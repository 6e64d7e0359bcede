import { useAppStore } from '../index'
import type { AppStore } from '../store'
import { isChatVisible, isGlobalWorkflowOpen } from './workflows'

/** Whether a file tree or a diff is on screen. */
export function isFileWatchDemanded(state: AppStore): boolean {
  if (isGlobalWorkflowOpen(state)) return false
  const { currentView, chatSidePanel } = state
  const showsFiles = chatSidePanel === 'files' || chatSidePanel === 'diff'
  return currentView === 'diff' || (currentView === 'chat' && showsFiles)
}

export const useChatVisible = (): boolean => useAppStore(isChatVisible)
export const useGlobalWorkflowOpen = (): boolean => useAppStore(isGlobalWorkflowOpen)
