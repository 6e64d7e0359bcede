import { createContext, useContext } from 'react'
import { useTranslation } from '../i18n'
import { formatRelativeTime } from './relative-time'

/** The time that relative times are seen from; who shows a conversation for long keeps it fresh. */
export const NowContext = createContext(Date.now())

export function RelativeTime({ timestamp }: { timestamp: number }) {
  const now = useContext(NowContext)
  useTranslation()
  return <time dateTime={toIso(timestamp)}>{formatRelativeTime(timestamp, now)}</time>
}

/** A session file may hold a time that no date can express. */
function toIso(timestamp: number): string | undefined {
  const date = new Date(timestamp)
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString()
}
