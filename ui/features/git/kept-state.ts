import { useSyncExternalStore } from 'react'

/** State by key that outlives the views which show it, such as that of an action under way. */
export function createKeptState<Value extends object>() {
  const values = new Map<string, Value>()
  const listeners = new Set<() => void>()
  const subscribe = (listener: () => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  return {
    get: (key: string): Value | undefined => values.get(key),
    set(key: string, value: Value | undefined): void {
      if (value) values.set(key, value)
      else values.delete(key)
      for (const listener of [...listeners]) listener()
    },
    useValue: (key: string): Value | undefined =>
      useSyncExternalStore(subscribe, () => values.get(key)),
  }
}
