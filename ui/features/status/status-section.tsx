import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'

export function StatusSection({
  title,
  icon,
  count,
  children,
}: {
  title: string
  icon: ReactNode
  count?: number
  children: ReactNode
}) {
  const [isExpanded, setExpanded] = useState(true)
  return (
    <section className="status-section">
      <button
        type="button"
        className="quiet"
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
      >
        {icon}
        <span className="truncate">{title}</span>
        {count !== undefined && <span className="badge">{count}</span>}
        <ChevronRight className="disclosure" />
      </button>
      {isExpanded && <div className="status-rows">{children}</div>}
    </section>
  )
}

export function StatusRow({ label, value }: { label: string; value: ReactNode }) {
  return (
    <div className="status-row">
      <span className="muted">{label}</span>
      <span className="status-value" title={typeof value === 'string' ? value : undefined}>
        {value}
      </span>
    </div>
  )
}
