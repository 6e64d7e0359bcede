import { useEffect } from 'react'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'

/** Escape stops the running turn from anywhere, unless it was meant for something else. */
export function useStopKey(onStop: () => void): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (isImeComposing(event) || event.defaultPrevented || event.key !== 'Escape') return
      // A key still held since it closed something else is no wish to stop.
      if (event.repeat || !useAppStore.getState().isStreaming) return
      event.preventDefault()
      onStop()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [onStop])
}
