import { useEffect, useState } from 'react'
import type { SessionHistoryPage } from '../../../shared/types/sessions'
import { useAppStore } from '../../store'

interface Loaded {
  /** Of the session that the chat shows; null while unknown or not to be had. */
  data: SessionHistoryPage | null
  isLoading: boolean
}

/** One page of the shown session; another session starts at its first. */
export function useHistoryPage() {
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const [wanted, setWanted] = useState({ runtimeId, page: 1 })
  const [{ data, isLoading }, setLoaded] = useState<Loaded>({ data: null, isLoading: true })
  if (wanted.runtimeId !== runtimeId) {
    setWanted({ runtimeId, page: 1 })
    setLoaded({ data: null, isLoading: true })
  }
  // Main reads the history once the agent runs; that of a session just opened may still be starting.
  const isComing = useAppStore((state) => state.sessionLoading) && data === null

  useEffect(() => {
    if (isComing) return
    let isWanted = true
    const show = (answer: SessionHistoryPage | null) => {
      if (!isWanted) return
      setLoaded({ data: answer, isLoading: false })
      // The file has become shorter meanwhile.
      if (answer && answer.page !== wanted.page) setWanted({ ...wanted, page: answer.page })
    }
    setLoaded((before) => ({ ...before, isLoading: true }))
    window.vellDesktop.session.getHistory(wanted.page).then(show, () => show(null))
    return () => {
      isWanted = false
    }
  }, [wanted, isComing])

  // A button that loses its focus to every load can't be pressed twice.
  const goTo = (page: number) => !isLoading && setWanted({ ...wanted, page })
  return { data, isLoading: isLoading || isComing, goTo }
}
