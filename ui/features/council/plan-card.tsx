import { useId } from 'react'

/** A member's plan or the consensus, as plain text under a name and a status. */
export function PlanCard({
  title,
  status,
  tone = '',
  text = '',
  isGrowing = false,
  className = '',
}: {
  title: string
  status: string
  tone?: '' | 'success' | 'warning'
  text?: string
  /** Its end stays in sight. */
  isGrowing?: boolean
  className?: string
}) {
  const id = useId()
  return (
    <article className={`council-card ${className}`} aria-labelledby={id}>
      <div className="council-card-head">
        <strong id={id}>{title}</strong>
        <span className={`badge ${tone}`}>{status}</span>
      </div>
      {text && (
        // Anew once it is complete, to be read from its start.
        <div
          key={String(isGrowing)}
          className={`council-text${isGrowing ? ' council-text-growing' : ''}`}
        >
          <pre>{text}</pre>
        </div>
      )}
    </article>
  )
}
