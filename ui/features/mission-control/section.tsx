import type { ReactNode } from 'react'

export function SectionHeading({
  title,
  count,
  children,
}: {
  title: string
  count: number
  children?: ReactNode
}) {
  return (
    <div className="mission-heading">
      <h2>
        {title} <span className="badge">{count}</span>
      </h2>
      {children}
    </div>
  )
}

export const EmptyState = ({ children }: { children: ReactNode }) => (
  <p className="mission-empty muted">{children}</p>
)
