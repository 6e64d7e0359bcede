import { useCallback, useEffect, useRef, useState } from 'react'
import { isImeComposing } from '../shortcuts'

/**
 * What opens beside its trigger: `root` holds both. It closes on Escape, on a press anywhere else and
 * when the focus leaves it; the trigger, the first button, gets the focus back.
 */
export function usePopover() {
  const root = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)

  const close = useCallback(() => {
    if (root.current?.contains(document.activeElement))
      root.current.querySelector('button')?.focus()
    setOpen(false)
  }, [])

  useEffect(() => {
    if (!isOpen) return
    const listening = new AbortController()
    const options = { signal: listening.signal, capture: true }
    const onOutside = ({ target }: Event) => {
      if (!root.current?.contains(target as Node)) setOpen(false)
    }
    document.addEventListener('pointerdown', onOutside, options)
    document.addEventListener('focusin', onOutside, options)
    document.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || isImeComposing(event)) return
        event.preventDefault()
        event.stopPropagation()
        close()
      },
      options,
    )
    return () => listening.abort()
  }, [isOpen, close])

  return { root, isOpen, open: () => setOpen(true), close }
}
