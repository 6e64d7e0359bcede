export type Setting = [element: Element, property: string, value: string]

/** What else a style says is quick to draw. */
const COSTLY =
  /^(?:--.*|.*filter|.*-shadow|stroke-dasharray|vector-effect|mix-blend-mode|d|rx?|ry|width|height):|url/i
/** What such a rule is for can't be asked for. */
const FOR_ANY = /::|:(?:before|after|first|scope)|&/
/** More style sheets within one, what is written so that nobody finds it, or is slow to match. */
const HIDDEN = /[\\~]|@property|data:\s*text|:has/i
const CHANGES_REFERENCES = /url|href|class|\\/i
/** More would take too long to go through. */
const MAX_SETTINGS = 1_000_000

/** What attributes, styles and style sheets say of the elements of a picture, whichever of them wins. */
export function settingsIn(elements: Element[]): Setting[] {
  const settings: Setting[] = []
  let left = MAX_SETTINGS
  const add = (style: CSSStyleDeclaration, selector: string | null, targets: Element[]) => {
    const costly = [...style]
      .map((property) => [property, style.getPropertyValue(property)] as const)
      .filter((said) => COSTLY.test(said.join(':')))
    left -= costly.length * targets.length
    if (left < 0) throw new Error('Says too much of its elements')
    if (costly.length === 0) return
    const page = elements[0]!.ownerDocument
    for (const element of selector ? page.querySelectorAll(selector) : targets) {
      for (const [property, value] of costly) settings.push([element, property, value])
    }
  }
  const addRules = (rules: Iterable<CSSRule>) => {
    for (const rule of rules) {
      if (rule instanceof CSSFontFaceRule) continue
      const { selectorText = '&', style, cssRules = [] } = rule as Partial<CSSStyleRule>
      if (style) add(style, FOR_ANY.test(selectorText) ? null : selectorText, elements)
      addRules(cssRules)
    }
  }
  for (const element of elements) {
    const later = element.getAttribute('attributeName')
    for (const { localName, value: written } of element.attributes) {
      // Diagrams carry their own source in "content", which is not drawn.
      if (localName === 'style' || localName === 'content') continue
      const value = written.replace(/[\t\r\n]/g, '')
      settings.push([element, localName, value])
      if (!later) continue
      if (CHANGES_REFERENCES.test(localName + value)) throw new Error('Refers to something later')
      if (!/^(?:from|to|by|values)$/.test(localName)) continue
      for (const each of value.split(';')) settings.push([element.parentElement!, later, each])
    }
    const { style } = element as SVGElement
    if (style) add(style, null, [element])
    if (element.localName !== 'style') continue
    const text = element.textContent ?? ''
    if (HIDDEN.test(text)) throw new Error('Holds styles that are not there yet')
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(text)
    addRules(sheet.cssRules)
  }
  return withoutVariables(settings)
}

const VARIABLE = /var\(\s*(--[^\s,)]+)/gi
const UNKNOWN = /(?:attr|env|if|inherit|--[\w-]+)\(/i
/** No honest value is longer, with its variables written out. */
const MAX_LENGTH = 1000

/** Puts all that a variable is set to anywhere in its place, where that may cost something. */
function withoutVariables(settings: Setting[]): Setting[] {
  const variables = new Map<string, string>()
  for (const [, name, value] of settings) {
    if (name.startsWith('--')) variables.set(name, `${variables.get(name) ?? ''} ${value}`)
  }
  const writtenOut = (value: string): string => {
    const hasVariables = /var\(/i.test(value)
    if (UNKNOWN.test(value) || (hasVariables && value.length > MAX_LENGTH)) {
      throw new Error('Has values that are not known yet')
    }
    if (!hasVariables) return value
    return writtenOut(value.replace(VARIABLE, (_, name) => variables.get(name) ?? ''))
  }
  return settings.map(([element, property, value]) => [
    element,
    property,
    /filter|shadow|^stroke-/.test(property) ? writtenOut(value) : value,
  ])
}
