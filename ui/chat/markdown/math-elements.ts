import type { Element, ElementContent, Root, RootContent } from 'hast'

const MATH_CLASS = 'language-math'
const INLINE_MATH_CLASS = 'math-inline'

/** Leaves each formula to the view of formulas. */
export function replaceMathElements(parent: Root | Element): void {
  parent.children.forEach((child: RootContent | ElementContent, index) => {
    if (child.type !== 'element') return
    const math = mathCode(child)
    if (!math) {
      replaceMathElements(child)
      return
    }
    const isDisplay = math !== child || !hasClass(math, INLINE_MATH_CLASS)
    parent.children[index] = {
      type: 'element',
      tagName: 'span',
      properties: { dataTex: textContent(math), dataDisplay: isDisplay },
      children: [],
    }
  })
}

function mathCode(element: Element): Element | null {
  const [only, ...others] = element.children
  const inner = element.tagName === 'pre' && others.length === 0 ? only : element
  return inner?.type === 'element' && inner.tagName === 'code' && hasClass(inner, MATH_CLASS)
    ? inner
    : null
}

function hasClass({ properties }: Element, name: string): boolean {
  return Array.isArray(properties.className) && properties.className.includes(name)
}

export function textContent(node: ElementContent): string {
  if (node.type === 'text') return node.value
  return node.type === 'element' ? node.children.map(textContent).join('') : ''
}
