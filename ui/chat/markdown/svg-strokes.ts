import { longest, toPixels } from './svg-lengths'
import type { Setting } from './svg-settings'

const SHAPE = /^(?:path|rect|circle|ellipse|line|polyline|polygon)$/
const TEXT = /^(?:text|tspan|textPath)$/
const OUTLINE = /^(?:d|points|r[xy]?|width|height|(?:inline|block)-size|[xy][12])$/
/** Around all that a letter consists of, in its font's size. */
const LENGTH_OF_A_LETTER = 5
const DEFAULT_FONT_SIZE = 16
/** No picture is shown wider. */
const MAX_WIDTH = 1000

const NUMBER = /[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi
const sizesIn = (text: string) => (text.match(NUMBER) ?? []).map((size) => Math.abs(Number(size)))

/**
 * How finely the outlines of a picture are dashed, at the worst: whatever is set on an element, or on
 * one around it, counts.
 */
export class Strokes {
  private readonly dashes = new Map<Element, number>()
  private readonly outlines = new Map<Element, [property: string, value: string][]>()
  private readonly lengths = new Map<Element, number>()
  private side = MAX_WIDTH
  private fontSize = DEFAULT_FONT_SIZE
  private scale = 1
  /** Whether dashes keep their size in what is enlarged, which then has more of them. */
  private keepsDashes = false

  note([element, property, value]: Setting): void {
    if (property === 'stroke-dasharray') {
      this.dashes.set(element, Math.min(this.dashOf(element), dashIn(value)))
    } else if (property === 'pathLength') {
      const length = Number(value)
      if (length > 0) this.lengths.set(element, Math.max(length, this.lengths.get(element) ?? 0))
    } else if (property === 'font-size') {
      const size = toPixels(value)
      // One in another multiplies it.
      if (size === undefined) this.fontSize *= Math.max(1, longest(value, 1, 1))
      else this.fontSize = Math.max(this.fontSize, size)
    } else if (property === 'viewBox') {
      const sides = sizesIn(value).slice(2)
      this.side = Math.max(this.side, ...sides)
      this.scale *= Math.max(1, MAX_WIDTH / Math.min(...sides))
    } else if (/^(?:transform|scale|zoom)$/.test(property)) {
      const enlarges = !/translate|rotate|skew/i.test(value) || /scale|matrix/i.test(value)
      if (enlarges) this.scale *= Math.max(1, ...sizesIn(value))
    } else if (property === 'vector-effect') {
      this.keepsDashes ||= value !== 'none'
    } else if (OUTLINE.test(property)) {
      const known = this.outlines.get(element)
      if (known) known.push([property, value])
      else this.outlines.set(element, [[property, value]])
    }
  }

  /** The length of a dash that is set on the element itself. */
  dashOf(element: Element): number {
    return this.dashes.get(element) ?? Number.POSITIVE_INFINITY
  }

  /** How many dashes of this length the outline of an element has. */
  dashesIn(element: Element, dash: number): number {
    const length = dash === Number.POSITIVE_INFINITY ? 0 : this.lengthOf(element)
    return length && (length / dash) * (this.keepsDashes ? this.scale : 1)
  }

  private lengthOf(element: Element): number {
    if (TEXT.test(element.localName)) {
      return lettersIn(element) * this.fontSize * LENGTH_OF_A_LETTER
    }
    if (!SHAPE.test(element.localName)) return 0
    let length = this.lengths.get(element)
    if (length === undefined) {
      const parts = this.outlines.get(element) ?? []
      length = parts.reduce((sum, [property, value]) => sum + this.outline(property, value), 0)
      this.lengths.set(element, length)
    }
    return length
  }

  /** At least as long as what this makes of an outline. */
  private outline(property: string, value: string): number {
    if (property === 'd') return pathLength(value)
    if (property === 'points') return pathLength(`M${value}Z`)
    const size = longest(value.trim(), this.side, this.fontSize)
    if (property.startsWith('r')) return 2 * Math.PI * size
    return /^[xy]/.test(property) ? size : 2 * size
  }
}

/** Zero for one that nobody knows before the picture is drawn. */
function dashIn(value: string): number {
  if (!CSS.supports('stroke-dasharray', value)) return Number.POSITIVE_INFINITY
  if (/^\s*[a-z-]+\s*$/i.test(value)) return Number.POSITIVE_INFINITY
  const pattern = value.trim().split(/[\s,]+/)
  const length = pattern.reduce((sum, part) => sum + (toPixels(part) ?? Number.NaN), 0)
  if (Number.isNaN(length)) return 0
  return length === 0 ? Number.POSITIVE_INFINITY : length / pattern.length
}

/** Without those of the elements in it, which count by themselves. */
const lettersIn = ({ childNodes }: Element) =>
  [...childNodes].reduce((sum, { nodeValue }) => sum + (nodeValue?.length ?? 0), 0)

const CSS_PATH = /^path\(\s*["'](.*)["']\s*\)$/s

/** Only a path can tell its length without being drawn. */
function pathLength(d: string): number {
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  path.setAttribute('d', CSS_PATH.exec(d)?.[1] ?? d)
  return path.getTotalLength()
}
