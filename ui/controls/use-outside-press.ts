import { type RefObject, useEffect } from 'react'

/** Calls back when the pointer or the focus goes elsewhere while something is open. */
export function useOutsidePress(
  root: RefObject<HTMLElement | null>,
  isOpen: boolean,
  onOutside: () => void,
): void {
  useEffect(() => {
    if (!isOpen) return
    const listening = new AbortController()
    const options = { signal: listening.signal, capture: true }
    const check = ({ target }: Event) => {
      if (!root.current?.contains(target as Node)) onOutside()
    }
    document.addEventListener('pointerdown', check, options)
    document.addEventListener('focusin', check, options)
    return () => listening.abort()
  }, [root, isOpen, onOutside])
}
