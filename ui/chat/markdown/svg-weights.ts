import type { Setting } from './svg-settings'

const LETTER_WEIGHT = 0.1
const DASHES_A_SHAPE = 15
/** As much of a line without dashes takes as long as one. */
const LONGEST_DASH = 100
/** Dashes keep their size in what is enlarged, which then has more of them. */
const MOST_ENLARGED = 100
const OUTLINE = /^(?:d|points|r[xy]?|width|height|[xy][12]|pathLength)$/

const LAYER_WEIGHT = 10
const FILTER_WEIGHT = 50
/** Each works on what the one before it has made larger. */
const FILTER_GROWTH = 4
const SLOW_STEP =
  /^fe(?:ConvolveMatrix|DisplacementMap|DropShadow|GaussianBlur|.*Lighting|Image|Morphology|Tile|Turbulence)$/
/** Each of these may draw twice all that leads to it. */
const DOUBLING_STEPS =
  'feBlend, feComposite, feDisplacementMap, feDropShadow, feMergeNode + feMergeNode'

const PIXELS_OF_SHADOW_A_SHAPE = 4
const LARGEST_UNIT = 100

const NUMBER = /(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi
const numbersIn = (text: string) => (text.match(NUMBER) ?? []).map(Number)
const sum = (numbers: number[]) => numbers.reduce((all, one) => all + one, 0)

/**
 * How many shapes are drawn as quickly as each element by itself. The shadows of letters are
 * inherited, so the worst of them counts for all.
 */
export function weighElements(elements: Element[], settings: Setting[]): Map<Element, number> {
  const dashes = findDashes(elements, settings)
  let enlarged = 1
  let shadow = 0
  for (const [, property, value] of settings) {
    if (property === 'vector-effect' && value !== 'none') enlarged = MOST_ENLARGED
    if (property === 'text-shadow') shadow = Math.max(shadow, weighShadow(value))
  }
  const weights = new Map<Element, number>()
  for (const element of elements) {
    weights.set(element, weighStep(element) + lettersIn(element) * (LETTER_WEIGHT + shadow))
  }
  for (const [element, property, value] of settings) {
    const weight = OUTLINE.test(property)
      ? weighLine(property, value, dashes.get(element)! / enlarged)
      : weighEffect(property, value)
    weights.set(element, weights.get(element)! + weight)
  }
  return weights
}

/** The finest dashes that each element may have: its own, or those that it inherits. */
function findDashes(elements: Element[], settings: Setting[]): Map<Element, number> {
  const dashes = new Map(elements.map((element) => [element, Number.POSITIVE_INFINITY]))
  const add = (element: Element, dash: number) =>
    dashes.set(element, Math.min(dash, dashes.get(element)!))
  for (const [element, property, value] of settings) {
    if (property === 'stroke-dasharray') add(element, dashIn(value))
  }
  let finest = Number.POSITIVE_INFINITY
  let used = Number.POSITIVE_INFINITY
  for (const element of elements) {
    const { parentElement, localName } = element
    if (parentElement) add(element, dashes.get(parentElement)!)
    const dash = dashes.get(element)!
    finest = Math.min(finest, dash)
    if (localName === 'use') used = Math.min(used, dash)
  }
  // A "use" passes its dashes on to any shape, and the size of anything else may be that of a shape.
  for (const element of elements) {
    add(element, element instanceof SVGGeometryElement ? used : finest)
  }
  return dashes
}

/** Without those of the elements in it, which count by themselves. */
const lettersIn = ({ childNodes }: Element) =>
  sum([...childNodes].map(({ nodeValue }) => nodeValue?.trim().length ?? 0))

function weighStep(element: Element): number {
  if (element.localName === 'filter') {
    const steps = element.getElementsByTagName('*').length
    return steps ** 2 + 2 ** element.querySelectorAll(DOUBLING_STEPS).length
  }
  if (!SLOW_STEP.test(element.localName)) return 1
  const reach = element.getAttribute('radius') ?? element.getAttribute('kernelMatrix')?.length
  return FILTER_WEIGHT * Math.max(1, Number.parseFloat(`${reach}`) || 1)
}

/** Zero for one that nobody knows before the picture is drawn. */
function dashIn(pattern: string): number {
  if (pattern.includes('(')) return 0
  const sizes = numbersIn(pattern)
  return sum(sizes) / sizes.length || Number.POSITIVE_INFINITY
}

function weighLine(property: string, value: string, dash: number): number {
  if (/^(?:d|points)$/.test(property)) {
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
    path.setAttribute('d', property === 'd' ? value.replace(/^path\(\W/, '') : `M${value}Z`)
    return path.getTotalLength() / Math.min(dash, LONGEST_DASH) / DASHES_A_SHAPE
  }
  const around = property.startsWith('r') ? 2 * Math.PI : 2
  return (around * sum(numbersIn(value))) / dash / DASHES_A_SHAPE
}

function weighEffect(property: string, value: string): number {
  if (/^(?:none|normal|auto)$/.test(value)) return 0
  if (/^(?:mask|mix-blend-mode)$/.test(property)) return LAYER_WEIGHT
  if (property === 'box-shadow') return weighShadow(value)
  // Each within another multiplies it.
  if (/^column-(?:count|width)$/.test(property)) return Number.POSITIVE_INFINITY
  if (!property.endsWith('filter')) return LAYER_WEIGHT * (value.split('gradient(').length - 1)
  const functions = value.match(/(?:url|blur|shadow)\(/gi) ?? []
  return FILTER_WEIGHT * FILTER_GROWTH ** (functions.length - 1)
}

function weighShadow(value: string): number {
  const sizes = [...value.matchAll(/(?<![#\w.])([\d.]+)([a-z]+)/gi)]
  const pixels = sizes.map(([, size, unit]) => Number(size) * (unit === 'px' ? 1 : LARGEST_UNIT))
  return sum(pixels) / PIXELS_OF_SHADOW_A_SHAPE
}
