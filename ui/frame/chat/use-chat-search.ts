import { useEffect, useState } from 'react'
import { topLayer } from '../../controls/modal-focus'
import { isLetterKey } from '../../shortcuts'
import { useAppStore } from '../../store'

export interface SearchState {
  isOpen: boolean
  focusNonce: number
  close: () => void
}

/** Opens on its key, wherever the focus is. */
export function useChatSearch(isVisible: boolean): SearchState {
  const [isOpen, setIsOpen] = useState(false)
  const [focusNonce, setFocusNonce] = useState(0)

  useEffect(() => {
    if (!isVisible) return
    function handleKey(event: KeyboardEvent) {
      if (event.defaultPrevented || event.altKey || !isLetterKey(event, 'f')) return
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      // The dialog in front keeps the focus.
      if (topLayer()) return
      if (event.shiftKey) {
        useAppStore.getState().toggleFileSearch()
        return
      }
      setIsOpen(true)
      setFocusNonce((nonce) => nonce + 1)
    }
    window.addEventListener('keydown', handleKey)
    return () => window.removeEventListener('keydown', handleKey)
  }, [isVisible])

  const [close] = useState(() => () => setIsOpen(false))
  return { isOpen, focusNonce, close }
}
