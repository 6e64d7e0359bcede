import { useEffect, useLayoutEffect, useRef, useState } from 'react'

/**
 * Answers how long to rest before the next read; null when there is none. It is no longer current
 * once another has been asked for, or none is wanted.
 */
type Read = (isCurrent: () => boolean) => Promise<number | null>

/** Never more than one request at a time. */
export function repeatedly(read: Read) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isReading = false
  let isWanted = false
  let isResting = false

  async function refresh(): Promise<void> {
    clearTimeout(timer)
    isResting = false
    isWanted = true
    if (isReading) return
    isReading = true
    let restMs: number | null = null
    while (isWanted) {
      isWanted = false
      restMs = await read(() => !isWanted && !isResting)
    }
    isReading = false
    if (restMs !== null && !isResting) timer = setTimeout(refresh, restMs)
  }

  function rest(): void {
    clearTimeout(timer)
    isResting = true
    isWanted = false
  }
  return { refresh: () => void refresh(), rest }
}

/** While it is on: at once, whenever `occasion` changes, and again as long as `read` asks for it. */
export function useRepeatedRead(read: Read, isOn: boolean, occasion?: string): void {
  const latest = useRef(read)
  useLayoutEffect(() => {
    latest.current = read
  })
  const [reading] = useState(() => repeatedly((isCurrent) => latest.current(isCurrent)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each occasion asks anew
  useEffect(() => {
    if (isOn) reading.refresh()
    else reading.rest()
  }, [reading, isOn, occasion])
  useEffect(() => reading.rest, [reading])
}
