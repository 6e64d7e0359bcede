import { type RefObject, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'

interface WaitingRow {
  element: Element
  fill: () => void
}

/** What must be left of an idle moment for one more row. */
const MIN_IDLE_MS = 20
/** The browser may see no idle moment on a page where nothing happens. */
const MAX_WAIT_MS = 1000
/** Rows this far from the window are drawn before the reader gets there. */
const NEAR_WINDOW = '100% 0px'

const waiting = new Map<Element, WaitingRow>()
const listeners = new Set<() => void>()
let isPlanned = false

let observer: IntersectionObserver | undefined

function near(): IntersectionObserver {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (isIntersecting) take(waiting.get(target))?.fill()
      }
    },
    { rootMargin: NEAR_WINDOW },
  )
  return observer
}

/** Whether an element is to be filled yet: at once, or when the page is idle or the reader near. */
export function useFilling(isDrawnAtOnce: boolean): [RefObject<HTMLDivElement | null>, boolean] {
  const [isFilled, setIsFilled] = useState(isDrawnAtOnce)
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (isFilled || !element.current) return
    return fillLater(element.current, () => setIsFilled(true))
  }, [isFilled])
  return [element, isFilled]
}

function fillLater(element: Element, fill: () => void): () => void {
  const row = { element, fill }
  waiting.set(element, row)
  near().observe(element)
  plan()
  return () => void take(row)
}

function take(row: WaitingRow | undefined): WaitingRow | undefined {
  if (!row || waiting.get(row.element) !== row) return undefined
  waiting.delete(row.element)
  near().unobserve(row.element)
  if (waiting.size === 0) for (const notify of [...listeners]) notify()
  return row
}

function plan(): void {
  if (isPlanned) return
  isPlanned = true
  requestIdleCallback(
    (idle) => {
      isPlanned = false
      // The newest first: that is where most readers are.
      for (const row of [...waiting.values()].reverse()) {
        flushSync(() => take(row)?.fill())
        if (idle.timeRemaining() < MIN_IDLE_MS) break
      }
      if (waiting.size > 0) plan()
    },
    { timeout: MAX_WAIT_MS },
  )
}

/** Whether all of what the conversation shows is there to be searched. */
export const areAllRowsFilled = (): boolean => waiting.size === 0

export function useAllRowsFilled(): boolean {
  return useSyncExternalStore((notify) => {
    listeners.add(notify)
    return () => listeners.delete(notify)
  }, areAllRowsFilled)
}
