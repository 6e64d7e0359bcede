import type { Translate } from '../../i18n'

/** Shorter than elsewhere in the page: this list has a column for it. */
export function formatShortRelativeTime(
  timestamp: number,
  t: Translate,
  language: string,
  now = Date.now(),
): string {
  const minutes = Math.floor((now - timestamp) / 60_000)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return t('time.justNow')
  if (hours < 1) return t('sessions.time.minutes', { count: minutes })
  if (days < 1) return t('sessions.time.hours', { count: hours })
  if (days < 7) return t('sessions.time.days', { count: days })
  // Unlike a formatter of our own, this one is kept from row to row.
  return new Date(timestamp).toLocaleDateString(language)
}
