import { useCallback, useEffect, useRef, useState } from 'react'
import { isImeComposing } from '../shortcuts'
import { leaveFocusToComposer } from './composer-focus'
import { useOutsidePress } from './use-outside-press'

/**
 * What opens beside its trigger: `root` holds both. It closes on Escape, on a press anywhere else and
 * when the focus leaves it; the trigger, the first button, gets the focus back. The arrow keys go through the
 * buttons. What `staysOpen` lies in the flow of the page and moves it, so it only closes where the user
 * says so.
 */
export function usePopover({ staysOpen = false } = {}) {
  const root = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)
  const open = useCallback(() => setOpen(true), [])
  const dismiss = useCallback(() => setOpen(false), [])
  useOutsidePress(root, isOpen && !staysOpen, dismiss)

  const close = useCallback(() => {
    if (root.current?.contains(document.activeElement))
      root.current.querySelector('button')?.focus()
    setOpen(false)
  }, [])

  /** After a choice about the next prompt, Enter is for that prompt. */
  const closeToComposer = useCallback(() => {
    close()
    leaveFocusToComposer(root.current)
  }, [close])

  useEffect(() => {
    if (!isOpen) return
    const listening = new AbortController()
    const options = { signal: listening.signal, capture: true }
    document.addEventListener(
      'keydown',
      (event) => {
        if (isImeComposing(event)) return
        if (staysOpen && !root.current?.contains(event.target as Node)) return
        if (event.key === 'Escape') close()
        else if (!moveFocus(root.current, event)) return
        event.preventDefault()
        event.stopPropagation()
      },
      options,
    )
    return () => listening.abort()
  }, [isOpen, staysOpen, close])

  return { root, isOpen, open, close, closeToComposer }
}

function moveFocus(root: HTMLElement | null, { key, target }: KeyboardEvent): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key]
  const buttons = [
    ...(root?.querySelectorAll<HTMLElement>('button:enabled:is(:focus, :not(.on-hover))') ?? []),
  ]
  const from = buttons.indexOf(target as HTMLElement)
  if (!step || from < 0) return false
  buttons[from + step]?.focus()
  return true
}
