/** How many pixels each is. */
const UNITS: Record<string, number> = {
  '': 1,
  px: 1,
  pt: 4 / 3,
  pc: 16,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
  q: 96 / 101.6,
}
const LENGTH = /^([-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)([a-z%]*)$/i
const OF_THE_PICTURE = /^(?:%|[sld]?v\w+)$/
const OF_THE_FONT = /^r?(?:em|ex|ch|cap|ic|lh)$/

/** Undefined for a length that depends on what stands around it. */
export function toPixels(text: string): number | undefined {
  const [, number = '', unit = ''] = LENGTH.exec(text) ?? []
  const factor = UNITS[unit.toLowerCase()]
  return factor === undefined || !number ? undefined : Number(number) * factor
}

/** At least as many pixels as it may be, in a picture with sides and fonts of these sizes. */
export function longest(text: string, side: number, fontSize: number): number {
  const [, number, unit = ''] = LENGTH.exec(text) ?? []
  // A keyword, or else something calculated.
  if (!number) return /^[a-z-]*$/i.test(text) ? 0 : Number.POSITIVE_INFINITY
  const name = unit.toLowerCase()
  if (OF_THE_PICTURE.test(name)) return (Math.abs(Number(number)) / 100) * side
  if (OF_THE_FONT.test(name)) return Math.abs(Number(number)) * fontSize
  return Math.abs(toPixels(text) ?? Number.POSITIVE_INFINITY)
}
