interface ChatWatch {
  start(): void
  /** Once the answer that streamed stands among the messages. */
  isOver(): boolean
  read(): {
    /** Milliseconds of script in each frame that drew something. */
    frames: number[]
    redrawnBubbles: number
    liveDrawings: number
    keyDelays: number[]
  }
}

declare global {
  interface Window {
    chatWatch: ChatWatch
  }
}

/** What the page's renderer keeps of each drawn component, as far as it is read here. */
interface Fiber {
  tag: number
  flags: number
  memoizedProps: { className?: unknown } | null
  child: Fiber | null
  sibling: Fiber | null
  alternate: Fiber | null
}

/** Runs in the page before its own code, and stands on its own. */
export function watchPage(): void {
  const HOST_ELEMENT = 5
  const MEMO = [14, 15]
  const DREW = 1
  let seen = {
    frames: [] as number[],
    redrawnBubbles: 0,
    liveDrawings: 0,
    keyDelays: [] as number[],
  }

  const visit = (fiber: Fiber, place: '' | 'row' | 'live'): void => {
    const before = fiber.alternate
    let where = place
    if (fiber.tag === HOST_ELEMENT) {
      const name = String(fiber.memoizedProps?.className ?? '')
      if (name === 'chat-row') where = 'row'
      if (name.includes('chat-live ') || name.endsWith('chat-live')) {
        where = 'live'
        seen.liveDrawings++
      }
    }
    if (where === 'row' && before && MEMO.includes(fiber.tag) && fiber.flags & DREW) {
      seen.redrawnBubbles++
    }
    if (where === 'live' || fiber.child === before?.child) return
    for (let child = fiber.child; child; child = child.sibling) visit(child, where)
  }
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot: (_: number, root: { current: Fiber }) => visit(root.current, ''),
    },
  })

  // The page draws in tasks of its scheduler, which are messages; an answer may take several.
  let spent = 0
  const timed = <Args extends unknown[]>(work: (...args: Args) => void) =>
    function (this: unknown, ...args: Args) {
      const from = performance.now()
      const drawn = seen.liveDrawings
      work.apply(this, args)
      const to = performance.now()
      spent += to - from
      if (seen.liveDrawings === drawn) return
      seen.frames.push(spent)
      spent = 0
    }
  const port = Object.getOwnPropertyDescriptor(MessagePort.prototype, 'onmessage')
  Object.defineProperty(MessagePort.prototype, 'onmessage', {
    ...port,
    set(handler) {
      port?.set?.call(this, timed(handler))
    },
  })

  new PerformanceObserver((list) => {
    for (const { name, duration } of list.getEntries()) {
      if (name === 'keydown') seen.keyDelays.push(duration)
    }
  }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)

  window.chatWatch = {
    start() {
      seen = { frames: [], redrawnBubbles: 0, liveDrawings: 0, keyDelays: [] }
    },
    isOver: () => seen.frames.length > 0 && !document.querySelector('.chat-live'),
    read: () => seen,
  }
}
