/*
 * Shows an error as an alert, and nothing for null or an empty text.
 */
import './linked-tasks.css'

export function ErrorLine({ text }: { text: string | null }) {
  if (!text) return null
  return (
    <p className="notice error linked-error" role="alert">
      {text}
    </p>
  )
}
