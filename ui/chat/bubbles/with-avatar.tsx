import type { ReactNode } from 'react'

/** Text stands in one column, whether an avatar stands beside it or not. */
export function WithAvatar({
  avatar,
  className = '',
  children,
}: {
  avatar: ReactNode
  className?: string
  children: ReactNode
}) {
  return (
    <div className={`chat-with-avatar ${className}`}>
      <div className={avatar ? 'chat-avatar' : ''}>{avatar}</div>
      <div className="chat-beside-avatar">{children}</div>
    </div>
  )
}
