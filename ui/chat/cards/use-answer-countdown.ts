import { useEffect, useRef, useState } from 'react'

const TICK_MS = 500

/** Seconds until `onEnd` runs; null when nothing runs, or no longer. */
export function useAnswerCountdown(
  timeoutSeconds: number | undefined,
  onEnd: () => void,
): { remaining: number | null; stop: () => void } {
  const [remaining, setRemaining] = useState(timeoutSeconds ?? null)
  const timer = useRef<ReturnType<typeof setInterval>>(undefined)
  const end = useRef(onEnd)
  end.current = onEnd

  useEffect(() => {
    if (timeoutSeconds === undefined) return
    const deadline = Date.now() + timeoutSeconds * 1000
    timer.current = setInterval(() => {
      const seconds = Math.max(0, Math.ceil((deadline - Date.now()) / 1000))
      setRemaining(seconds)
      if (seconds > 0) return
      clearInterval(timer.current)
      end.current()
    }, TICK_MS)
    return () => clearInterval(timer.current)
  }, [timeoutSeconds])

  return {
    remaining,
    stop: () => {
      clearInterval(timer.current)
      setRemaining(null)
    },
  }
}
