import { type RefCallback, useState } from 'react'

type Read = (element: HTMLElement) => number

export const DEFAULT_COMPOSER_PAD_PX = 144

export const readComposerPad: Read = (element) =>
  Math.max(DEFAULT_COMPOSER_PAD_PX, element.offsetHeight)
export const readClientWidth: Read = (element) => element.clientWidth
export const readScrollbarWidth: Read = (element) => element.offsetWidth - element.clientWidth

/** Measures the element now and whenever its size changes, save while it isn't displayed. */
export function createMeasureRef(
  read: Read,
  onMeasure: (value: number) => void,
): (element: HTMLElement | null) => (() => void) | undefined {
  return (element) => {
    if (!element) return
    const measure = () => {
      if (element.getClientRects().length > 0) onMeasure(read(element))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }
}

export function useElementMeasure(
  read: Read,
  fallback: number,
): [ref: RefCallback<HTMLElement>, value: number] {
  const [value, setValue] = useState(fallback)
  const [ref] = useState(() => createMeasureRef(read, setValue))
  return [ref, value]
}
