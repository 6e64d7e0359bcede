import type { LucideIcon } from 'lucide-react'
import { useIsPointed } from './pointed-bubble'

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
  const isSeen = useIsPointed()
  return (
    <button
      type="button"
      className="quiet chat-action"
      onClick={onClick}
      title={title}
      aria-label={title}
    >
      <span className="chat-action-icon">{isSeen && <Icon />}</span>
      {isSeen && label && <span data-aside={label} />}
    </button>
  )
}
