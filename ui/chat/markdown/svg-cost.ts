import { referencesIn, type SvgReference } from './svg-references'
import { parseSvg } from './svg-source'

/** Shapes that a picture in the chat draws at most, those counted again that it repeats. */
const MAX_SHAPES = 10_000
/** Fewer characters can't hold a shape, unless some are repeated or filtered. */
const SHAPE_LENGTH = 4
const MAX_SHAPE_LENGTH = 100
const MULTIPLIES = /<!ENTITY|<\?xml-stylesheet|use|url|filter|data:|[&\\]/i
/** A filter works on every point of what it is used on. */
const FILTER_STEP_WEIGHT = 500
/** What drawing programs make shadows of is quicker. */
const SHADOW_STEP =
  /^fe(?:Flood|Offset|Blend|ColorMatrix|Composite|GaussianBlur|Merge|MergeNode|DropShadow)$/
const SHADOW_STEP_WEIGHT = 100
/** Drawn only where something refers to it. */
const DEFINITION = /^(?:defs|symbol|marker|pattern|mask|clipPath|filter)$/

/**
 * Whether a picture is quick to draw. A few hundred characters may tell to draw a shape a billion
 * times over, which would hold the window although the picture is only an image in it.
 */
export function isQuickToDraw(svg: string, maxShapes = MAX_SHAPES): boolean {
  if (svg.length < maxShapes * SHAPE_LENGTH && !MULTIPLIES.test(svg)) return true
  if (svg.length > maxShapes * MAX_SHAPE_LENGTH) return false
  try {
    const root = parseSvg(svg)
    return countShapes(root, referencesIn(root)) <= maxShapes
  } catch {
    // Nested too deeply, or written in a way that only harm needs.
    return false
  }
}

function weightOf({ localName }: Element): number {
  if (SHADOW_STEP.test(localName)) return SHADOW_STEP_WEIGHT
  return localName.startsWith('fe') ? FILTER_STEP_WEIGHT : 1
}

function countShapes(root: Element, references: Map<Element, SvgReference[]>): number {
  const known = new Map<Element, number>()
  const shapesOf = (element: Element): number => {
    const counted = known.get(element)
    if (counted !== undefined) return counted
    // No picture leads back to itself but to hide how much it repeats.
    known.set(element, Number.POSITIVE_INFINITY)
    let shapes = weightOf(element)
    for (const child of element.children) {
      if (!DEFINITION.test(child.localName)) shapes += shapesOf(child)
    }
    for (const { target, isInherited } of references.get(element) ?? []) {
      const uses = isInherited ? 1 + element.getElementsByTagName('*').length : 1
      shapes += uses * shapesOf(target)
    }
    known.set(element, shapes)
    return shapes
  }
  return shapesOf(root)
}
