import { startTransition, useLayoutEffect, useState } from 'react'
import { useAppStore } from './index'
import type { AppStore } from './store'

/** Drawings keep this distance: an eye needs no more of them, and each costs the same for a word. */
const DISTANCE_MS = 80
/** So long after a key the user counts as typing, and more time is left for that. */
const TYPING_MS = 500
const TYPING_PAUSE_MS = 100

const listeners = new Set<() => void>()
let drawn = useAppStore.getState()
let isFrameAsked = false
/** Until the last state is on the screen, the next one waits: it would only start the work anew. */
let isDrawing = false
let pacers = 0
let askedAt = 0
let lastKeyAt = Number.NEGATIVE_INFINITY

window.addEventListener(
  'keydown',
  () => {
    lastKeyAt = performance.now()
  },
  { capture: true, passive: true },
)

function askForFrame(): void {
  if (isFrameAsked || isDrawing || drawn === useAppStore.getState()) return
  isFrameAsked = true
  requestAnimationFrame(() => {
    isFrameAsked = false
    // Drawn at once meanwhile: nothing would tell that it has reached the screen.
    if (drawn === useAppStore.getState()) return
    drawn = useAppStore.getState()
    isDrawing = pacers > 0
    askedAt = performance.now()
    // Typing goes first, and a long answer is drawn in pieces of time.
    startTransition(notifyAll)
  })
}

function notifyAll(): void {
  for (const notify of [...listeners]) notify()
}

function drawAtOnce(): void {
  drawn = useAppStore.getState()
  notifyAll()
}

const isWelcome = ({ messages, sessionLoading }: AppStore) =>
  messages.length === 0 && !sessionLoading

useAppStore.subscribe((state, before) => {
  // Neither the chat of a session that is left nor the welcome of an empty one may stay for a frame
  // beside the composer of what follows.
  const isLeft = state.messages.length < before.messages.length
  if (isLeft || (isWelcome(before) && !isWelcome(state))) queueMicrotask(drawAtOnce)
  else askForFrame()
})

/**
 * The store as of the frame being drawn, for views of what streams: however many events arrive, they
 * draw once a frame, and all of them the same moment.
 */
export function useFrameState<Value>(select: (state: AppStore) => Value): Value {
  const [value, setValue] = useState(() => select(drawn))
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is selected never changes
  useLayoutEffect(() => {
    const follow = () => setValue(() => select(drawn))
    follow()
    listeners.add(follow)
    return () => {
      listeners.delete(follow)
    }
  }, [])
  return value
}

/** Stands once beside those views and tells when a state has reached the screen. */
export function FramePacer(): null {
  const shown = useFrameState((state) => state)
  useLayoutEffect(() => {
    pacers++
    return () => {
      pacers--
      isDrawing = false
    }
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each state that is shown
  useLayoutEffect(() => {
    if (!isDrawing) return
    // As much time for everything else, so that keys are heard on a busy machine too.
    const now = performance.now()
    const isTyping = now - lastKeyAt < TYPING_MS
    setTimeout(
      () => {
        isDrawing = false
        askForFrame()
      },
      Math.max(now - askedAt, isTyping ? TYPING_PAUSE_MS : askedAt + DISTANCE_MS - now),
    )
  }, [shown])
  return null
}
