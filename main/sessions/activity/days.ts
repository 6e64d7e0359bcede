const twoDigits = (value: number) => String(value).padStart(2, '0')

/** A local calendar date whose order as a text is its order in time. */
export const localDayKey = (date: Date): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`

/** Steps through the calendar, since a day has 23 or 25 hours when the clocks change. */
export const dayKeyBefore = (date: Date, days: number): string =>
  localDayKey(new Date(date.getFullYear(), date.getMonth(), date.getDate() - days))

/** The last so many days, today first. */
export const lastDayKeys = (today: Date, count: number): string[] =>
  Array.from({ length: count }, (_, index) => dayKeyBefore(today, index))
