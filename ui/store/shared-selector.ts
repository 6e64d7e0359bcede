import { useSyncExternalStore } from 'react'
import { useAppStore } from './index'
import type { AppStore } from './store'

/**
 * A hook for one value that thousands of components read. They share one subscription, so that the
 * hundreds of changes a second of a streamed answer don't ask every one of them.
 */
export function sharedSelector<Value>(select: (state: AppStore) => Value): () => Value {
  const listeners = new Set<() => void>()
  let unsubscribe: (() => void) | undefined

  function subscribe(listener: () => void): () => void {
    listeners.add(listener)
    unsubscribe ??= useAppStore.subscribe((state, previous) => {
      if (Object.is(select(state), select(previous))) return
      for (const notify of [...listeners]) notify()
    })
    return () => {
      listeners.delete(listener)
      if (listeners.size > 0) return
      unsubscribe?.()
      unsubscribe = undefined
    }
  }
  const read = () => select(useAppStore.getState())
  return () => useSyncExternalStore(subscribe, read, read)
}
