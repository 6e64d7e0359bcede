import { changesLater, type Setting, settingsIn } from './svg-settings'
import { readInnerSvg } from './svg-source'

/** Something that a picture draws again wherever an element refers to it. */
export interface SvgReference {
  target: Element
  /** Everything inside the element refers to it too. */
  isInherited: boolean
}

const REFERENCE = /url\(\s*["']?[^"')#]*#([^"')]+)/gi
const INHERITED = /^(?:fill|stroke|marker)/
/** A whole picture or style sheet within a value, whose own references nobody could follow. */
const NESTED = /data:\s*(?:image\/svg|text\/css)/i
const CHANGES_REFERENCES = /href|class|^(?:in2?|result)$/i
/** In a rule that may apply to anything. */
const COSTLY_LATER = /filter|shadow|dasharray/i
/** Style sheets that set more would take too long to go through. */
const MAX_SETTINGS = 100_000
const MAX_SETTINGS_AN_ELEMENT = 20

const unescaped = (value: string): string =>
  value
    .replace(/\\(?:([\da-f]{1,6})\s?|\n)?/gi, (_, code) =>
      code ? String.fromCharCode(Number.parseInt(code, 16)) : '',
    )
    .replace(/[\t\r\n]/g, '')

const idsIn = (text: string) => [...text.matchAll(REFERENCE)].map(([, id]) => id!)

/**
 * What each element refers to. Throws when that can't be told before the picture is drawn. `note` is
 * told of all else that is set.
 */
export function referencesIn(
  root: Element,
  note: (setting: Setting) => void,
): Map<Element, SvgReference[]> {
  const elements = [root, ...root.getElementsByTagName('*')]
  // Of several with one name the first counts.
  const byId = new Map(elements.toReversed().map((element) => [element.id, element]))
  const references = new Map<Element, SvgReference[]>()
  const refer = (element: Element, reference: SvgReference) => {
    const found = references.get(element)
    if (found) found.push(reference)
    else references.set(element, [reference])
  }
  let left = MAX_SETTINGS + MAX_SETTINGS_AN_ELEMENT * elements.length
  for (const setting of settingsIn(root, elements)) {
    if (left-- === 0) throw new Error('Says too much of its elements')
    const [element, property, raw] = setting
    const value = unescaped(raw)
    const inner = element.localName === 'image' && property === 'href' && readInnerSvg(value)
    if (inner) {
      refer(element, { target: inner, isInherited: false })
      for (const [user, used] of referencesIn(inner, note)) references.set(user, used)
      continue
    }
    if (isUntraceable(element, property, value)) throw new Error('Refers to what is not known yet')
    // Its rules are told one by one.
    if (property === 'import') continue
    note(setting)
    const ids = property === 'href' ? value.split('#').slice(1) : idsIn(value)
    for (const id of ids) {
      const target = id && (byId.get(id) ?? byId.get(decodeURIComponent(id)))
      // It is quick to draw, whatever it takes from others.
      if (!target || target.localName.endsWith('Gradient')) continue
      refer(element, { target, isInherited: INHERITED.test(property) })
    }
  }
  return references
}

function isUntraceable(element: Element, property: string, value: string): boolean {
  const isLater = changesLater(element)
  return (
    NESTED.test(value) ||
    (isLater && property === 'attributeName' && CHANGES_REFERENCES.test(value)) ||
    ((isLater || property.startsWith('--')) && idsIn(value).length > 0) ||
    (property === '--' && COSTLY_LATER.test(value))
  )
}
