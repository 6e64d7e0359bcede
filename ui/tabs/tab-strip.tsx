import { type ReactNode, useEffect, useRef } from 'react'

/** Scrolls sideways when the tabs don't fit, by the wheel too, and keeps the current one in sight. */
export function TabStrip({ children }: { children: ReactNode }) {
  const strip = useRef<HTMLDivElement>(null)
  const current = useRef<Element | null>(null)
  useEffect(() => {
    const tab = strip.current?.querySelector('[data-current]') ?? null
    if (tab !== current.current) tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    current.current = tab
  })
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
