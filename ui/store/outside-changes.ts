import { useEffect } from 'react'
import { useAppStore } from './index'

/** The user comes back from an editor or a terminal, where sessions, notes and settings change too. */
export function useOutsideChanges(): void {
  useEffect(() => {
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [])
}

function look(): void {
  const { isPageReady, refreshSessionList, loadNotes, loadSettings } = useAppStore.getState()
  if (!isPageReady) return
  void refreshSessionList()
  void loadNotes()
  void loadSettings()
}
