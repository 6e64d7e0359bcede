import { filterSteps, isBlurredShadow, weighFilter } from './svg-effects'
import { referencesIn } from './svg-references'
import { parseSvg } from './svg-source'
import { Strokes } from './svg-strokes'

/** Shapes that a picture in the chat draws at most, those counted again that it repeats. */
const MAX_SHAPES = 10_000
/** Fewer characters can't hold a shape, unless some are repeated or filtered. */
const SHAPE_LENGTH = 4
const MAX_SHAPE_LENGTH = 100
const MULTIPLIES = /<!ENTITY|<\?xml-stylesheet|use|url|filter|dash|shadow|data:|[&\\]/i
/** A filter works on every point of what it is used on. */
const FILTER_STEP_WEIGHT = 500
/** What drawing programs make shadows of is quicker. */
const SHADOW_STEP =
  /^fe(?:Flood|Offset|Blend|ColorMatrix|Composite|GaussianBlur|Merge|MergeNode|DropShadow)$/
const SHADOW_STEP_WEIGHT = 100
/** So many are drawn as quickly as a shape. */
const DASHES_A_SHAPE = 30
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
    return countShapes(root) <= maxShapes
  } catch {
    // Nested too deeply, or written in a way that only harm needs.
    return false
  }
}

function weightOf({ localName }: Element): number {
  if (SHADOW_STEP.test(localName)) return SHADOW_STEP_WEIGHT
  return localName.startsWith('fe') ? FILTER_STEP_WEIGHT : 1
}

function countShapes(root: Element): number {
  const strokes = new Strokes()
  const filters = new Map<Element, number>()
  const references = referencesIn(root, (setting) => {
    if (isBlurredShadow(setting)) throw new Error('Has a shadow that takes long to draw')
    strokes.note(setting)
    const [element] = setting
    const steps = filterSteps(setting)
    if (steps) filters.set(element, (filters.get(element) ?? 0) + steps * SHADOW_STEP_WEIGHT)
  })

  const finestAround = (element: Element | null): number =>
    element
      ? Math.min(strokes.dashOf(element), finestAround(element.parentElement))
      : Number.POSITIVE_INFINITY

  const known = new Map<Element, Map<number, number>>()
  /** `around` is the finest dash of what the element stands in, or is used by. */
  const shapesOf = (element: Element, around: number): number => {
    const dash = Math.min(around, strokes.dashOf(element))
    // In steps, so that few are told apart.
    const step = Math.floor(Math.log2(dash))
    const counts = known.get(element) ?? new Map<number, number>()
    known.set(element, counts)
    const counted = counts.get(step)
    if (counted !== undefined) return counted
    // No picture leads back to itself but to hide how much it repeats.
    counts.set(step, Number.POSITIVE_INFINITY)
    let shapes = weightOf(element) + (filters.get(element) ?? 0)
    shapes += strokes.dashesIn(element, dash) / DASHES_A_SHAPE
    if (element.localName === 'filter') {
      shapes += weighFilter(element, (step) => shapesOf(step, dash))
    } else {
      for (const child of element.children) {
        if (!DEFINITION.test(child.localName)) shapes += shapesOf(child, dash)
      }
    }
    for (const { target, isInherited } of references.get(element) ?? []) {
      const uses = isInherited ? 1 + element.getElementsByTagName('*').length : 1
      shapes += uses * shapesOf(target, Math.min(dash, finestAround(target.parentElement)))
    }
    counts.set(step, shapes)
    return shapes
  }
  return shapesOf(root, Number.POSITIVE_INFINITY)
}
