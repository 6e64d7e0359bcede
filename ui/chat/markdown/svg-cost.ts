/** Shapes that a picture draws at most, those counted again that it repeats. */
const MAX_SHAPES = 10_000
const MAX_LENGTH = 1_000_000
/** Fewer characters can't hold that many shapes, unless some are repeated or filtered. */
const SHORT = 40_000
const MULTIPLIES = /<!(?:DOCTYPE|ENTITY)|use|url|filter/i
/** A filter works on every point of what it is used on. */
const FILTER_STEP_WEIGHT = 500
const REFERENCE = /url\(\s*["']?#([^"')]+)/g

/**
 * Whether a picture is quick to draw. A few hundred characters may tell to draw a shape a billion
 * times over, which would hold the window although the picture is only an image in it.
 */
export function isQuickToDraw(svg: string): boolean {
  if (svg.length < SHORT && !MULTIPLIES.test(svg)) return true
  // Entities would be repeated before anything could be counted.
  if (svg.length > MAX_LENGTH || /<!(?:DOCTYPE|ENTITY)/i.test(svg)) return false
  const { documentElement: root } = new DOMParser().parseFromString(svg, 'image/svg+xml')
  const byId = new Map([...root.querySelectorAll('[id]')].map((element) => [element.id, element]))
  const everywhere = [...root.querySelectorAll('style')].flatMap(({ textContent }) =>
    referencesIn(textContent ?? ''),
  )
  const known = new Map<Element, number>()

  const shapesOf = (element: Element): number => {
    const counted = known.get(element)
    if (counted !== undefined) return counted
    // Whatever leads back to itself is not drawn again.
    known.set(element, 0)
    let shapes = element.localName.startsWith('fe') ? FILTER_STEP_WEIGHT : 1
    for (const child of element.children) shapes += shapesOf(child)
    for (const id of [...referencesOf(element), ...everywhere]) {
      const target = byId.get(id)
      if (target) shapes += shapesOf(target)
    }
    known.set(element, shapes)
    return shapes
  }
  return shapesOf(root) <= MAX_SHAPES
}

const referencesIn = (text: string) => [...text.matchAll(REFERENCE)].map(([, id]) => id!)

const referencesOf = (element: Element) =>
  [...element.attributes].flatMap(({ localName, value }) =>
    localName === 'href' && value.startsWith('#') ? [value.slice(1)] : referencesIn(value),
  )
