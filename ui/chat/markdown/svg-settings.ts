export type Setting = [element: Element, property: string, value: string]

/**
 * What such a rule is for can't be asked for: it may match a shape only where a "use" draws it, as
 * ":not(defs *)" does. Nothing is ever hovered over in an image.
 */
const FOR_ANY = /:(?!hover|focus|active|root)|&/
/** More style sheets within one, what is written so that nobody finds it, or is slow to match. */
const HIDDEN = /[\\~]|@property|data:\s*text|:has/i
const CHANGES_REFERENCES = /url|href|class|\\/i
/** More would take too long to go through. */
const MAX_SETTINGS = 1_000_000

/** What attributes, styles and style sheets say of the elements of a picture, whichever of them wins. */
export function settingsIn(elements: Element[]): Setting[] {
  const page = elements[0]!.ownerDocument
  const settings: Setting[] = []
  const { style: reader } = document.createElement('p')
  let left = MAX_SETTINGS
  const add = (targets: Iterable<Element>, style: CSSStyleDeclaration) => {
    const said = [...style].map((property) => [property, style.getPropertyValue(property)] as const)
    for (const element of targets) {
      for (const [property, value] of said) settings.push([element, property, value])
    }
  }
  const addRules = (rules: Iterable<CSSRule>) => {
    for (const rule of rules) {
      if (rule instanceof CSSFontFaceRule) continue
      const { selectorText = '&', style, cssRules = [] } = rule as Partial<CSSStyleRule>
      left -= elements.length * (style?.length ?? 0)
      if (left < 0) throw new Error('Says too much of its elements')
      const isForAny = FOR_ANY.test(selectorText)
      if (style) add(isForAny ? elements : page.querySelectorAll(selectorText), style)
      addRules(cssRules)
    }
  }
  const addAnimation = (animation: Element, property: string) => {
    // It may name any other element as its target, for which the root stands.
    const targets = [animation.parentElement!, elements[0]!]
    for (const { localName, value } of animation.attributes) {
      if (CHANGES_REFERENCES.test(value)) throw new Error('Refers to something later')
      if (!/^(?:from|to|by|values)$/.test(localName)) continue
      for (const each of value.split(';')) {
        for (const target of targets) settings.push([target, property, each])
      }
    }
  }

  for (const element of elements) {
    for (const { localName, value } of element.attributes) {
      // Diagrams carry their own source in "content", which is not drawn.
      if (localName === 'style' || localName === 'content') continue
      settings.push([element, localName, value.replace(/[\t\r\n]/g, '')])
    }
    const property = element.getAttribute('attributeName')
    if (property) addAnimation(element, property)
    const said = element.getAttribute('style')
    if (said) {
      reader.cssText = said
      add([element], reader)
    }
    if (element.localName !== 'style') continue
    const text = element.textContent ?? ''
    if (HIDDEN.test(text)) throw new Error('Holds styles that are not there yet')
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(text)
    addRules(sheet.cssRules)
  }
  return settings
}
