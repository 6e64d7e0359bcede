import { useLayoutEffect, useRef } from 'react'

const STICK_TO_BOTTOM_PX = 24

/** Keeps the end of what grows in sight, until the reader scrolls away from it. */
export function useStickToEnd() {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)

  useLayoutEffect(() => {
    const { current: box } = scroller
    if (!box || !content.current) return
    // Also when rows find their true height, or the panel is resized; always before the next paint.
    const observer = new ResizeObserver(() => {
      if (follows.current) box.scrollTop = box.scrollHeight
    })
    observer.observe(content.current)
    observer.observe(box)
    return () => observer.disconnect()
  }, [])

  function onScroll(): void {
    if (!scroller.current) return
    const { scrollHeight, scrollTop, clientHeight } = scroller.current
    follows.current = scrollHeight - scrollTop - clientHeight < STICK_TO_BOTTOM_PX
  }
  return { scroller, content, onScroll }
}
