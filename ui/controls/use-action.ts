import { useRef, useState } from 'react'
import { formatIpcError } from '../failures'
import { useBusy } from './use-busy'

/** One thing done at a time, with the words for why the last one failed. */
export function useAction() {
  const { isBusy, run } = useBusy()
  const [error, setError] = useState<string | null>(null)
  /** At once, where the state is known only when it has been drawn. */
  const isRunning = useRef(false)

  function act(action: () => Promise<unknown>): void {
    if (isRunning.current) return
    isRunning.current = true
    setError(null)
    const work = async () => {
      try {
        await action()
      } catch (failure) {
        setError(formatIpcError(failure))
      } finally {
        isRunning.current = false
      }
    }
    void run(work())
  }
  return { isBusy, error, setError, act }
}
