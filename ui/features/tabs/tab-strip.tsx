import { type ReactNode, useEffect, useRef } from 'react'

export function bringIntoSight(tab: Element | null): void {
  tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** Scrolls sideways when the tabs don't fit, by the wheel too, and keeps the current one in sight. */
export function TabStrip({ children }: { children: ReactNode }) {
  const strip = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = strip.current!
    const resized = new ResizeObserver(() =>
      bringIntoSight(element.querySelector('[data-current]')),
    )
    resized.observe(element)
    return () => resized.disconnect()
  }, [])
  return (
    <div
      ref={strip}
      className="tab-strip"
      onWheel={({ currentTarget, deltaX, deltaY }) => {
        if (deltaX === 0) currentTarget.scrollLeft += deltaY
      }}
    >
      {children}
    </div>
  )
}
