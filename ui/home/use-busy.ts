import { useState } from 'react'

export type Run = (work: Promise<unknown>) => Promise<void>

/** While one thing is being opened, nothing else can be. */
export function useBusy() {
  const [isBusy, setBusy] = useState(false)
  const run: Run = async (work) => {
    setBusy(true)
    await work.finally(() => setBusy(false))
  }
  return { isBusy, run }
}
