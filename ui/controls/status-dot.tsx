import type { DotTone } from '../store/labels'
import './status-dot.css'

/** With a label it speaks for itself; without one, the text beside it does. */
export function StatusDot({
  tone,
  pulse = false,
  label,
}: {
  tone: DotTone
  pulse?: boolean
  label?: string
}) {
  return (
    <span className={`status-dot status-dot-${tone}${pulse ? ' pulsing' : ''}`} title={label}>
      {label && <span className="visually-hidden">{label}</span>}
    </span>
  )
}
