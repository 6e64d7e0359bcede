import { useLayoutEffect, useRef } from 'react'

const STICK_TO_BOTTOM_PX = 24

/** Keeps the end of what grows in sight, until the reader scrolls away from it. */
export function useStickToEnd() {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const followedTo = useRef(0)

  useLayoutEffect(() => {
    const { current: box } = scroller
    if (!box || !content.current) return
    // Also when rows find their true height, or the panel is resized; always before the next paint.
    const observer = new ResizeObserver(() => {
      if (!follows.current) return
      box.scrollTop = box.scrollHeight
      followedTo.current = box.scrollTop
    })
    observer.observe(content.current)
    observer.observe(box)
    return () => observer.disconnect()
  }, [])

  function onScroll(): void {
    if (!scroller.current) return
    const { scrollHeight, scrollTop, clientHeight } = scroller.current
    // More may have come since we scrolled: the reader has not moved then.
    if (follows.current && scrollTop === followedTo.current) return
    follows.current = scrollHeight - scrollTop - clientHeight < STICK_TO_BOTTOM_PX
  }
  return { scroller, content, onScroll }
}
