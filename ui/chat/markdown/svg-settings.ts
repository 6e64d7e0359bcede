export type Setting = [element: Element, property: string, value: string]

/** What else a style may say is quick to draw, unless it refers to something. */
const COSTLY_PROPERTY =
  /^(?:--.*|(?:backdrop-)?filter|(?:text|box)-shadow|stroke-dasharray|vector-effect|transform|scale|zoom|font-size|d|r|rx|ry|width|height|inline-size|block-size)$/

/** What these show can't be asked for, only whose they are. The quoted may look the same. */
const PSEUDO_ELEMENT =
  /"(?:[^"\\]|\\.)*"|::[\w-]+(?:\([^()]*\))?|:(?:before|after|first-letter|first-line)\b/gs

/** What attributes, styles and style sheets say of the elements of a picture, whichever of them wins. */
export function* settingsIn(root: Element, elements: Element[]): Generator<Setting> {
  for (const element of elements) {
    for (const { localName, value } of element.attributes) {
      // Diagrams carry their own source in "content", which is not drawn.
      if (localName !== 'style' && localName !== 'content') yield [element, localName, value]
    }
    if (changesLater(element)) yield* laterSettings(element, elements)
    const { style } = element as SVGElement
    if (style) yield* declarations([element], style)
    if (element.localName !== 'style') continue
    const text = element.textContent ?? ''
    yield [element, 'import', text]
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(text)
    yield* rulesOf(root, sheet.cssRules, elements)
  }
}

export const changesLater = ({ localName }: Element) => /^(?:animate|set)/.test(localName)

function* laterSettings(animation: Element, elements: Element[]): Generator<Setting> {
  const property = animation.getAttribute('attributeName')
  if (!property) return
  const isElsewhere = [...animation.attributes].some(({ localName }) => localName === 'href')
  const targets = isElsewhere ? elements : [animation.parentElement ?? animation]
  for (const name of ['from', 'to', 'by', 'values']) {
    const values = animation.getAttribute(name)?.split(';') ?? []
    for (const value of values) {
      for (const target of targets) yield [target, property, value]
    }
  }
}

function* declarations(elements: Iterable<Element>, style: CSSStyleDeclaration) {
  for (const property of style) {
    const value = style.getPropertyValue(property)
    if (!COSTLY_PROPERTY.test(property) && !/url/i.test(value)) continue
    for (const element of elements) yield [element, property, value] satisfies Setting
  }
}

function* rulesOf(root: Element, rules: CSSRuleList, elements: Element[]): Generator<Setting> {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule && rule.cssRules.length === 0) {
      const selector = rule.selectorText.replace(PSEUDO_ELEMENT, (part) =>
        part.startsWith('"') ? part : ':is(*)',
      )
      yield* declarations(root.ownerDocument.querySelectorAll(selector), rule.style)
    } else if (rule instanceof CSSMediaRule || rule instanceof CSSSupportsRule) {
      yield* rulesOf(root, rule.cssRules, elements)
    } else if (rule instanceof CSSKeyframesRule) {
      for (const frame of rule.cssRules) {
        yield* declarations(elements, (frame as CSSKeyframeRule).style)
      }
    } else {
      // Whom it is for is not known until then.
      yield [root, '--', rule.cssText]
    }
  }
}
