import type { Setting } from './svg-settings'

const FILTER_FUNCTION =
  /\b(?:blur|drop-shadow|brightness|contrast|grayscale|hue-rotate|invert|opacity|saturate|sepia)\(/gi
const SHADOW = 'drop-shadow('
const COLOUR = /\b(?:rgb|hsl|hwb|lab|lch|oklab|oklch|color)a?\([^()]*\)/gi

/** How many steps the filters take that a style names. Throws where that can't be told. */
export function filterSteps([, property, value]: Setting): number {
  if (!/filter$/.test(property)) return 0
  const functions: string[] = value.toLowerCase().match(FILTER_FUNCTION) ?? []
  const isMixed = functions.includes(SHADOW) && /url/i.test(value)
  if (isMixed || value.includes('var(')) throw new Error('Filters by what is not known yet')
  // What is before a shadow is drawn twice: as itself, and for the shadow.
  return functions.reduce((steps, name) => 1 + steps * (name === SHADOW ? 2 : 1), 0)
}

const DRAWN_ALREADY = /^(?:Source|Background|Fill|Stroke)/
const USES_ANOTHER = /^fe(?:Blend|Composite|DisplacementMap)$/

/** What a filter takes, in which each step draws again all those that lead to it. */
export function weighFilter(filter: Element, weigh: (step: Element) => number): number {
  const results = new Map<string, number>()
  let last = 0
  let sum = 0
  const resultOf = (step: Element, input: string) => {
    const name = step.getAttribute(input) ?? ''
    return DRAWN_ALREADY.test(name) ? 0 : (results.get(name) ?? last)
  }
  for (const step of filter.children) {
    const own = weigh(step)
    let before = 0
    if (step.localName === 'feMerge') {
      for (const node of step.children) before += resultOf(node, 'in')
    } else {
      before = resultOf(step, 'in')
      if (step.localName === 'feDropShadow') before *= 2
      if (USES_ANOTHER.test(step.localName)) before += resultOf(step, 'in2')
    }
    last = own + before
    sum += own
    const name = step.getAttribute('result')
    if (name) results.set(name, last)
  }
  return Math.max(last, sum)
}

/** The browser works on each letter for each of these, however large its shadow is. */
export function isBlurredShadow([, property, value]: Setting): boolean {
  if (!/^(?:text|box)-shadow$/.test(property)) return false
  return value
    .replace(COLOUR, '')
    .split(',')
    .some((shadow) => {
      const [, , blur = '0'] = shadow.match(/(?<![\w#-])[-+.\d]\S*/g) ?? []
      return shadow.includes('(') || Number.parseFloat(blur) !== 0
    })
}
