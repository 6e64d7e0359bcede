import { useSyncExternalStore } from 'react'

export interface Later<Code> {
  load(): Promise<Code>
  /** Undefined until it has come; the view then draws anew. */
  use(): Code | undefined
}

/** Code that a start doesn't wait for, and that loads when a view first needs it. */
export function later<Code>(fetchCode: () => Promise<Code>): Later<Code> {
  let loaded: Code | undefined
  let loading: Promise<Code> | undefined

  const load = () => {
    loading ??= fetchCode().then(
      (code) => {
        loaded = code
        return code
      },
      (error) => {
        loading = undefined
        throw error
      },
    )
    return loading
  }
  const subscribe = (onChange: () => void) => {
    // Without it the view stays plain.
    if (!loaded) load().then(onChange, () => {})
    return () => {}
  }
  const current = () => loaded
  return { load, use: () => useSyncExternalStore(subscribe, current, current) }
}
