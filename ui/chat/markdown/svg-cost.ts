import { referencesIn, type SvgReference } from './svg-references'

/** Shapes that a picture in the chat draws at most, those counted again that it repeats. */
const MAX_SHAPES = 10_000
/** Fewer characters can't hold a shape, unless some are repeated or filtered. */
const SHAPE_LENGTH = 4
const MAX_SHAPE_LENGTH = 100
const MULTIPLIES = /<!ENTITY|<\?xml-stylesheet|use|url|filter|data:|[&\\]/i
/** Repeated, or brought in from outside, before anything could be counted. */
const COMES_LATER = /<!ENTITY|<\?xml-stylesheet/i
/** A filter works on every point of what it is used on. */
const FILTER_STEP_WEIGHT = 500

/**
 * Whether a picture is quick to draw. A few hundred characters may tell to draw a shape a billion
 * times over, which would hold the window although the picture is only an image in it.
 */
export function isQuickToDraw(svg: string, maxShapes = MAX_SHAPES): boolean {
  if (svg.length < maxShapes * SHAPE_LENGTH && !MULTIPLIES.test(svg)) return true
  if (svg.length > maxShapes * MAX_SHAPE_LENGTH || COMES_LATER.test(svg)) return false
  const { documentElement: root } = new DOMParser().parseFromString(svg, 'image/svg+xml')
  try {
    const references = referencesIn(root)
    return references !== null && countShapes(root, references) <= maxShapes
  } catch {
    // Nested too deeply, or written in a way that only harm needs.
    return false
  }
}

function countShapes(root: Element, references: Map<Element, SvgReference[]>): number {
  const known = new Map<Element, number>()
  const shapesOf = (element: Element): number => {
    const counted = known.get(element)
    if (counted !== undefined) return counted
    // No picture leads back to itself but to hide how much it repeats.
    known.set(element, Number.POSITIVE_INFINITY)
    let shapes = element.localName.startsWith('fe') ? FILTER_STEP_WEIGHT : 1
    for (const child of element.children) shapes += shapesOf(child)
    for (const { target, isInherited } of references.get(element) ?? []) {
      const uses = isInherited ? 1 + element.getElementsByTagName('*').length : 1
      shapes += uses * shapesOf(target)
    }
    known.set(element, shapes)
    return shapes
  }
  return shapesOf(root)
}
