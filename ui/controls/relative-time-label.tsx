import { createContext, type ReactNode, useContext } from 'react'
import { useTranslation } from '../i18n'
import { formatRelativeTime } from './relative-time'
import { useNow } from './ticks'

const TICK_MS = 30_000

/** The time that relative times are seen from. */
const NowContext = createContext(Date.now())

/** Lets the relative times within grow older while they are looked at. */
export function PassingTime({ children }: { children: ReactNode }) {
  return <NowContext value={useNow(TICK_MS)}>{children}</NowContext>
}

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
