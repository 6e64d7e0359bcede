/** As the page computes colours; the window would read a hexadecimal one with its alpha first. */
const COMPUTED_COLOR = /^rgba?\((\d{1,3}), (\d{1,3}), (\d{1,3})(?:, (?:0?\.\d+|0|1(?:\.0+)?))?\)$/

export function toWindowBackgroundColor(value: unknown): string | null {
  const channels = typeof value === 'string' ? COMPUTED_COLOR.exec(value)?.slice(1) : undefined
  return channels?.every((channel) => Number(channel) <= 255) ? (value as string) : null
}
