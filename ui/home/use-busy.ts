import { useState } from 'react'

/** While one thing is being opened, nothing else can be. */
export function useBusy() {
  const [isBusy, setBusy] = useState(false)
  async function run(work: Promise<void>): Promise<void> {
    setBusy(true)
    await work.finally(() => setBusy(false))
  }
  return { isBusy, run }
}
