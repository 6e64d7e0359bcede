import { i18n, t } from '../i18n'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const JUST_NOW_LIMIT = 45 * SECOND
const ONE_MINUTE_LIMIT = 90 * SECOND
const RELATIVE_DAYS_LIMIT = 30 * DAY

interface Formats {
  date: Intl.DateTimeFormat
  relative: Intl.RelativeTimeFormat
}

/** Making one takes longer than a hundred uses of it. */
const formats = new Map<string, Formats>()

function formatsOf(language: string): Formats {
  const known = formats.get(language) ?? {
    date: new Intl.DateTimeFormat(language, { year: 'numeric', month: 'short', day: 'numeric' }),
    relative: new Intl.RelativeTimeFormat(language, { numeric: 'auto' }),
  }
  formats.set(language, known)
  return known
}

/** How long ago a time was, in the interface language. */
export function formatRelativeTime(timestamp: number, now: number): string {
  const diff = now - timestamp
  if (diff < JUST_NOW_LIMIT) return t('time.justNow')
  const { date, relative } = formatsOf(i18n.language)
  if (diff >= RELATIVE_DAYS_LIMIT) return date.format(timestamp)
  const ago = (count: number, unit: Intl.RelativeTimeFormatUnit) =>
    relative.format(-Math.floor(count), unit)
  if (diff < ONE_MINUTE_LIMIT) return ago(1, 'minute')
  if (diff < HOUR) return ago(diff / MINUTE, 'minute')
  return diff < DAY ? ago(diff / HOUR, 'hour') : ago(diff / DAY, 'day')
}
