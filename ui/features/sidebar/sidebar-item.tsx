import type { MouseEventHandler, ReactNode } from 'react'

export function SidebarItem({
  icon,
  label,
  isActive = false,
  title,
  compact = false,
  onClick,
}: {
  icon: ReactNode
  label: string
  isActive?: boolean
  title?: string
  compact?: boolean
  onClick: MouseEventHandler
}) {
  return (
    <button
      type="button"
      className={`quiet sidebar-item${compact ? ' sidebar-item-compact' : ''}`}
      title={title ?? (compact ? label : undefined)}
      aria-current={isActive ? 'page' : undefined}
      onClick={onClick}
    >
      {icon}
      <span className="truncate">{label}</span>
    </button>
  )
}
