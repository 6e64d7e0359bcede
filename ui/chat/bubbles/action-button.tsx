import type { LucideIcon } from 'lucide-react'

export function ActionButton({
  icon: Icon,
  onClick,
  title,
  label,
}: {
  icon: LucideIcon
  onClick: () => void
  title: string
  label?: string
}) {
  return (
    <button
      type="button"
      className="quiet chat-action"
      onClick={onClick}
      title={title}
      aria-label={title}
    >
      <Icon />
      {label}
    </button>
  )
}
