import { useEffect } from 'react'
import { isSameData } from '../../shared/values'
import { inBackground } from '../failures'
import { getRegisteredThemes, isBuiltinThemeId } from '../model/themes/registry'
import { useAppStore } from './index'

/** The user comes back from an editor or a terminal, where sessions, notes and settings change too. */
export function useOutsideChanges(): void {
  useEffect(() => {
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [])
}

function look(): void {
  const { isPageReady, refreshSessionList, loadNotes } = useAppStore.getState()
  if (!isPageReady) return
  void refreshSessionList()
  void loadNotes()
  inBackground(followSettings())
}

/** To put them in force draws the page anew, which only a change is worth. */
async function followSettings(): Promise<void> {
  const { settings, themes } = window.vellDesktop
  const [stored, listed] = await Promise.all([settings.getAll(), themes.list()])
  const shown = getRegisteredThemes().filter(({ id }) => !isBuiltinThemeId(id))
  const { settings: known, loadSettings } = useAppStore.getState()
  if (!isSameData(known, stored) || !isSameData(shown, listed.themes)) await loadSettings()
}
