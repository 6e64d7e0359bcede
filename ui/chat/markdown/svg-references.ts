import type { Setting } from './svg-settings'

/** What a picture draws again wherever an element refers to it, and how many times over it does. */
export interface SvgReference {
  target: Element
  uses: number
}

const REFERENCE = /url\(\s*["']?[^"')#]*#([^"')]+)/gi
/** Everything inside the element refers to it too. */
const INHERITED = /^(?:fill|stroke|marker)/
/** Of a path, where "marker-mid" draws one. */
const LENGTH_OF_A_POINT = 4

export function referencesIn(elements: Element[], settings: Setting[]) {
  // Of several with one name the first counts.
  const byId = new Map(elements.toReversed().map((element) => [element.id, element]))
  let longest = 0
  for (const [, property, value] of settings) {
    if (/^(?:d|points)$/.test(property)) longest = Math.max(longest, value.length)
  }
  const references = new Map<Element, SvgReference[]>()
  for (const [element, property, value] of settings) {
    const ids =
      property === 'href'
        ? value.trim().split(/^#/).slice(1)
        : [...value.matchAll(REFERENCE)].map(([, id]) => id!)
    if (ids.some((id) => /[\s%]/.test(id))) throw new Error('Refers to what has another name')
    for (const id of ids) {
      const target = byId.get(id)
      if (!target) continue
      let uses = INHERITED.test(property) ? 1 + element.getElementsByTagName('*').length : 1
      if (property === 'marker-mid') uses *= longest / LENGTH_OF_A_POINT
      const known = references.get(element)
      if (known) known.push({ target, uses })
      else references.set(element, [{ target, uses }])
    }
  }
  return references
}
