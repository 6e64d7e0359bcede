import { useEffect, useLayoutEffect, useRef, useState } from 'react'

const POLL_MS = 1000

/** `read` answers whether to read again a while later. Never more than one request at a time. */
export function repeatedly(read: () => Promise<boolean>) {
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
    let goesOn = false
    while (isWanted) {
      isWanted = false
      goesOn = await read()
    }
    isReading = false
    if (goesOn && !isResting) timer = setTimeout(refresh, POLL_MS)
  }

  function rest(): void {
    clearTimeout(timer)
    isResting = true
    isWanted = false
  }
  return { refresh: () => void refresh(), rest }
}

/** While it is on: at once, whenever `occasion` changes, and again as long as `read` asks for it. */
export function useRepeatedRead(
  read: () => Promise<boolean>,
  isOn: boolean,
  occasion?: string,
): void {
  const latest = useRef(read)
  useLayoutEffect(() => {
    latest.current = read
  })
  const [reading] = useState(() => repeatedly(() => latest.current()))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each occasion asks anew
  useEffect(() => {
    if (isOn) reading.refresh()
    else reading.rest()
  }, [reading, isOn, occasion])
  useEffect(() => reading.rest, [reading])
}
