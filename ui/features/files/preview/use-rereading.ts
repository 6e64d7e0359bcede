import { useEffect, useRef, useState } from 'react'
import { pollWhileSeen } from '../../../controls/poll-while-seen'
import { useAppStore } from '../../../store'
import { useChatVisible } from '../../../store/views/visibility'

/**
 * When to read the shown file again: `occasion` is another whenever the disk may hold a newer one.
 * A file that is not watched is read only when it is opened again, and around the agent's turns.
 */
export function useRereading(isWatched = true) {
  const isAgentWorking = useAppStore((state) => state.isStreaming)
  const openings = useAppStore((state) => state.previewOpenings)
  const isVisible = useChatVisible()
  const [readings, setReadings] = useState(0)
  /** Kept by the reader, whose first reading begins at once. */
  const isReading = useRef(true)
  const [readAgain] = useState(() => () => setReadings((count) => count + 1))

  useEffect(() => {
    if (!isWatched) return
    const unsubscribe = window.vellDesktop.onFileChange(readAgain)
    // Changes deep in a project are not reported. A slow drive is given the time that it takes.
    const stopPolling = isVisible
      ? pollWhileSeen(() => isReading.current || readAgain())
      : undefined
    return () => {
      unsubscribe()
      stopPolling?.()
    }
  }, [isWatched, isVisible, readAgain])

  return { occasion: `${readings} ${openings} ${isAgentWorking}`, isReading, readAgain }
}
