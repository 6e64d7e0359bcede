interface StoreWatch {
  start(): void
  read(): {
    /** Messages that were in the transcript and are others, or gone, afterwards. */
    changedMessages: number
    /** How often the transcript changed; the answer's own arrival counts once. */
    transcripts: number
    answer: string
    /** Milliseconds that the page took at most to handle one event. */
    longestEvent: number
  }
}

declare global {
  interface Window {
    storeWatch: StoreWatch
  }
}

interface State {
  messages: { role: string; content: string }[]
}

type Subscribe = (listener: (state?: State) => void) => void

interface Fiber {
  memoizedState: Hook | null
  child: Fiber | null
  sibling: Fiber | null
}

interface Hook {
  memoizedState: { deps: Subscribe[] } | null
  queue?: { getSnapshot?: unknown } | null
  next: Hook | null
}

/** Runs in the page before its own code, and stands on its own. */
export function watchStore(): void {
  // Whoever listens first and last has the page's own handling of an event between the two.
  let eventStart = 0
  let longestEvent = 0
  window.vellDesktop.onEvent(() => {
    eventStart = performance.now()
  })

  /** The page shows its store to nobody, but whatever reads it keeps how it subscribed. */
  const subscriptions = (): Set<Subscribe> => {
    const found = new Set<Subscribe>()
    const visit = (fiber: Fiber | null): void => {
      for (let at = fiber; at; at = at.sibling) {
        for (let hook = at.memoizedState; hook?.next; hook = hook.next) {
          // React keeps it as two hooks: what was read, then the effect that subscribes.
          if (hook.queue?.getSnapshot) found.add(hook.next.memoizedState!.deps[0]!)
        }
        visit(at.child)
      }
    }
    const root = document.getElementById('root') as unknown as Record<string, Fiber>
    visit(root[Object.keys(root).find((key) => key.startsWith('__reactContainer'))!]!)
    return found
  }

  let first: State['messages'] | undefined
  let latest: State['messages'] = []
  let transcripts = 0
  window.storeWatch = {
    start() {
      for (const subscribe of subscriptions()) {
        subscribe((state) => {
          if (!state?.messages) return
          first ??= latest = state.messages
          if (state.messages === latest) return
          latest = state.messages
          transcripts++
        })
      }
      window.vellDesktop.onEvent(() => {
        longestEvent = Math.max(longestEvent, performance.now() - eventStart)
      })
    },
    read: () => ({
      changedMessages: (first ?? []).filter((message, index) => latest[index] !== message).length,
      transcripts,
      answer: latest.findLast(({ role }) => role === 'assistant')?.content ?? '',
      longestEvent,
    }),
  }
}
