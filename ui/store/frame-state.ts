import { useSyncExternalStore } from 'react'
import { useAppStore } from './index'
import type { AppStore } from './store'

const listeners = new Set<() => void>()
let drawn = useAppStore.getState()
let isFrameAsked = false

useAppStore.subscribe(() => {
  if (isFrameAsked) return
  isFrameAsked = true
  requestAnimationFrame(() => {
    isFrameAsked = false
    drawn = useAppStore.getState()
    for (const notify of [...listeners]) notify()
  })
})

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/**
 * The store as of the frame being drawn, for views of what streams: however many events arrive, they
 * draw once a frame, and all of them the same moment.
 */
export function useFrameState<Value>(select: (state: AppStore) => Value): Value {
  return useSyncExternalStore(subscribe, () => select(drawn))
}
