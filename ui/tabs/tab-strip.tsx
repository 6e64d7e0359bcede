import { type ReactNode, useEffect, useRef } from 'react'

const NEAREST = { block: 'nearest', inline: 'nearest' } as const

/** Scrolls sideways when the tabs don't fit, by the wheel too, and keeps the current one in sight. */
export function TabStrip({ children }: { children: ReactNode }) {
  const strip = useRef<HTMLDivElement>(null)
  const current = useRef<Element | null>(null)
  useEffect(() => {
    const tab = strip.current?.querySelector('[data-current]') ?? null
    if (tab !== current.current) tab?.scrollIntoView(NEAREST)
    current.current = tab
  })
  useEffect(() => {
    const resized = new ResizeObserver(() => current.current?.scrollIntoView(NEAREST))
    resized.observe(strip.current!)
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
