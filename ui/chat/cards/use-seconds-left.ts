import { useEffect, useState } from 'react'

const TICK_MS = 500

/** Whole seconds until a time; 0 without one. */
export function useSecondsLeft(deadline: number | null | undefined): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!deadline) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [deadline])
  return deadline ? Math.max(0, Math.ceil((deadline - now) / 1000)) : 0
}
