export interface DebouncedBuffer {
  push(text: string): void
  /** Commits at once; answers the committed text, or null when nothing waited. */
  flush(): string | null
  cancel(): void
}

/** Holds back a text until nothing newer has come for a while. */
export function createDebouncedBuffer(
  delayMs: number,
  commit: (text: string) => void,
): DebouncedBuffer {
  let pending: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush(): string | null {
    clearTimeout(timer)
    const text = pending
    pending = null
    if (text !== null) commit(text)
    return text
  }

  return {
    push(text) {
      pending = text
      clearTimeout(timer)
      timer = setTimeout(flush, delayMs)
    },
    flush,
    cancel() {
      clearTimeout(timer)
      pending = null
    },
  }
}
