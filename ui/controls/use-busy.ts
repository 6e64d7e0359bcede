import { useLayoutEffect, useRef, useState } from 'react'

export type Run = (work: Promise<unknown>) => Promise<void>

/** While one thing is being done, nothing else can be: what is busy is to be inert. */
export function useBusy() {
  const [isBusy, setBusy] = useState(false)
  const focused = useRef<Element | null>(null)

  // What becomes inert loses the focus, and gets it back unless that has gone elsewhere.
  useLayoutEffect(() => {
    if (isBusy || !focused.current) return
    if (document.activeElement === document.body)
      (focused.current as HTMLElement).focus({ preventScroll: true })
    focused.current = null
  }, [isBusy])

  const run: Run = async (work) => {
    focused.current = document.activeElement
    setBusy(true)
    await work.finally(() => setBusy(false))
  }
  return { isBusy, run }
}
