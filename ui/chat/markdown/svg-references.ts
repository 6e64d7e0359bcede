import { readInnerSvg } from './svg-source'

/** Something that a picture draws again wherever an element refers to it. */
export interface SvgReference {
  target: Element
  /** Everything inside the element refers to it too. */
  isInherited: boolean
}

type Setting = [element: Element, property: string, value: string]

const REFERENCE = /url\(\s*["']?[^"')#]*#([^"')]+)/gi
const INHERITED = /^(?:fill|stroke|marker)/
/** A whole picture or style sheet within a value, whose own references nobody could follow. */
const NESTED = /data:\s*(?:image\/svg|text\/css)/i

const unescaped = (value: string): string =>
  value
    .replace(/\\(?:([\da-f]{1,6})\s?|\n)?/gi, (_, code) =>
      code ? String.fromCharCode(Number.parseInt(code, 16)) : '',
    )
    .replace(/[\t\r\n]/g, '')

const idsIn = (text: string) => [...text.matchAll(REFERENCE)].map(([, id]) => id!)

/** What each element refers to. Throws when that can't be told before the picture is drawn. */
export function referencesIn(root: Element): Map<Element, SvgReference[]> {
  const elements = [root, ...root.getElementsByTagName('*')]
  // Of several with one name the first counts.
  const byId = new Map(elements.toReversed().map((element) => [element.id, element]))
  const references = new Map<Element, SvgReference[]>()
  const refer = (element: Element, reference: SvgReference) => {
    const found = references.get(element)
    if (found) found.push(reference)
    else references.set(element, [reference])
  }
  for (const setting of settingsIn(root, elements)) {
    const [element, property, value] = setting
    const inner = element.localName === 'image' && property === 'href' && readInnerSvg(value)
    if (inner) {
      refer(element, { target: inner, isInherited: false })
      for (const [user, used] of referencesIn(inner)) references.set(user, used)
      continue
    }
    if (isUntraceable(setting)) throw new Error('Refers to what is not known yet')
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

function isUntraceable([{ localName }, property, value]: Setting): boolean {
  const changesLater = /^(?:animate|set)/.test(localName)
  return (
    NESTED.test(value) ||
    (changesLater && property === 'attributeName' && /href|class/i.test(value)) ||
    ((changesLater || property.startsWith('--')) && idsIn(value).length > 0)
  )
}

function* settingsIn(root: Element, elements: Element[]): Generator<Setting> {
  for (const element of elements) {
    for (const { localName, value } of element.attributes) {
      // Diagrams carry their own source in "content", which is not drawn.
      if (localName === 'style' || localName === 'content') continue
      yield [element, localName, unescaped(value)]
    }
    const { style } = element as SVGElement
    if (style) yield* declarations([element], style)
    if (element.localName !== 'style') continue
    const text = element.textContent ?? ''
    // Of what a sheet imports, the parsed one tells nothing.
    yield [element, 'import', NESTED.exec(unescaped(text))?.[0] ?? '']
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(text)
    yield* rulesOf(root, sheet.cssRules)
  }
}

function* declarations(elements: Iterable<Element>, style: CSSStyleDeclaration) {
  for (const property of style) {
    const value = style.getPropertyValue(property)
    if (!/url/i.test(value)) continue
    for (const element of elements) yield [element, property, value] satisfies Setting
  }
}

function* rulesOf(root: Element, rules: CSSRuleList): Generator<Setting> {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule && rule.cssRules.length === 0) {
      yield* declarations(root.ownerDocument.querySelectorAll(rule.selectorText), rule.style)
    } else if (rule instanceof CSSMediaRule || rule instanceof CSSSupportsRule) {
      yield* rulesOf(root, rule.cssRules)
    } else {
      // Whom it is for is not known until then.
      yield [root, '--', rule.cssText]
    }
  }
}
