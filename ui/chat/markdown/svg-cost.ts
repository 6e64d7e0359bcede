import { referencesIn } from './svg-references'
import { settingsIn } from './svg-settings'
import { parseSvg, readInnerSvg } from './svg-source'
import { withoutVariables } from './svg-variables'
import { weighElements } from './svg-weights'

/** They take about a second. One counts as often as it is drawn, and for more where it takes longer. */
const MAX_SHAPES = 10_000
const MAX_LENGTH = 1_000_000
/** Fewer characters hold fewer shapes, unless some are repeated or take longer. */
const QUICK_LENGTH = 40_000
const MAY_TAKE_LONGER = /<!|<\?xml-|style|href|url|filter|dash|foreignObject|[&\\]/i
/** It is drawn again for each of its frames. */
const MOVES = /<animate|@keyframes/i
const FRAMES = 5
/** Drawn only where something refers to it, or never. */
const ASIDE =
  /^(?:defs|symbol|marker|pattern|mask|clipPath|filter|style|script|title|desc|metadata)$/
/** Of what an element draws, so much passes for what the file itself holds: a word, or a symbol. */
const MAX_WRITTEN = 5
/** One effect or reference within another takes longer than both by themselves. */
const NESTING_GROWTH = 1.1
const EFFECT_WEIGHT = 50

/**
 * Whether a picture is quick to draw. A few hundred characters may tell to draw a shape a billion
 * times over, which would hold the window although the picture is only an image in it. This is a
 * rough guess: what is wrongly taken for slow is drawn once the user asks for it. A file may hold
 * any number of shapes that it draws once.
 */
export function isQuickToDraw(svg: string, { isFile = false } = {}): boolean {
  if (svg.length < QUICK_LENGTH && !MAY_TAKE_LONGER.test(svg)) return true
  if (svg.length > MAX_LENGTH && !isFile) return false
  try {
    const { drawn, written } = countShapes(parseSvg(svg))
    const shapes = isFile ? drawn - written : drawn
    return shapes * (MOVES.test(svg) ? FRAMES : 1) <= MAX_SHAPES
  } catch {
    // Written in a way that only harm needs.
    return false
  }
}

function countShapes(root: Element): { drawn: number; written: number } {
  const elements = [root, ...root.getElementsByTagName('*')]
  const settings = withoutVariables(settingsIn(elements))
  const references = referencesIn(elements, settings)
  const weights = weighElements(elements, settings)
  for (const [element, , value] of settings) {
    const picture = readInnerSvg(value)
    if (picture) weights.set(element, weights.get(element)! + countShapes(picture).drawn)
  }

  let written = 0
  const known = new Map<Element, number>()
  const countIn = (element: Element): number => {
    const counted = known.get(element)
    if (counted !== undefined) return counted
    // No picture leads back to itself but to hide how much it repeats.
    known.set(element, Number.POSITIVE_INFINITY)
    const weight = weights.get(element)!
    let shapes = weight
    for (const child of element.children) {
      if (!ASIDE.test(child.localName)) shapes += countIn(child)
    }
    written += Math.min(weight, MAX_WRITTEN)
    for (const { target, uses } of references.get(element) ?? []) {
      const used = uses * countIn(target) * NESTING_GROWTH
      shapes += used
      written += Math.min(used, MAX_WRITTEN)
    }
    if (weight >= EFFECT_WEIGHT) shapes *= NESTING_GROWTH
    known.set(element, shapes)
    return shapes
  }
  return { drawn: countIn(root), written }
}
