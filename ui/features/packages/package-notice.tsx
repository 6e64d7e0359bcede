import { CircleAlert, CircleCheck } from 'lucide-react'
import type { ReactNode } from 'react'

/** Of what a failed command printed: its end tells why. */
const MAX_SHOWN_OUTPUT = 10_000

export function PackageNotice({
  type,
  message,
  children,
}: {
  type: 'success' | 'error'
  message: string
  children?: ReactNode
}) {
  return (
    <div role={type === 'error' ? 'alert' : 'status'} className={`notice ${type} packages-notice`}>
      {type === 'error' ? <CircleAlert /> : <CircleCheck />}
      <span>{message.slice(-MAX_SHOWN_OUTPUT)}</span>
      {children}
    </div>
  )
}
