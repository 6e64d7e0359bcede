import { useLayoutEffect, useRef } from 'react'
import { restUnderPointer } from './rest-under-pointer'

/** Keeps the end of what grows in sight, until the reader scrolls further away from it. */
export function useStickToEnd(within: number) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const followedTo = useRef(0)

  useLayoutEffect(() => {
    const { current: box } = scroller
    if (!box || !content.current) return
    const showEnd = () => {
      box.scrollTop = box.scrollHeight
      followedTo.current = box.scrollTop
    }
    const pointer = restUnderPointer(box, showEnd)
    // Also when rows find their true height, or the panel is resized; always before the next paint.
    const observer = new ResizeObserver(() => {
      if (follows.current && !pointer.rests()) showEnd()
    })
    observer.observe(content.current)
    observer.observe(box)
    return () => {
      observer.disconnect()
      pointer.stop()
    }
  }, [])

  function onScroll(): void {
    if (!scroller.current) return
    const { scrollHeight, scrollTop, clientHeight } = scroller.current
    // More may have come since we scrolled, and the browser moves on with what grows above the view:
    // only upwards does the reader leave the end.
    if (follows.current && scrollTop >= followedTo.current) return
    follows.current = scrollHeight - scrollTop - clientHeight < within
  }
  return { scroller, content, onScroll }
}
