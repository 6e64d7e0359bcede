import type { Element, ElementContent, Root, RootContent } from 'hast'
import katex from 'katex'

const MATH_CLASS = 'language-math'
const INLINE_MATH_CLASS = 'math-inline'
const RENDERED_MATH_CACHE_LIMIT = 1000
/** Larger than any formula, too small to cover the window. */
const MAX_SIZE_IN_EM = 40
/** What is longer, as TeX or as markup, would hold the page; its TeX shows in its place. */
const MAX_TEX_LENGTH = 5000
const MAX_HTML_LENGTH = 300_000

const DEFINES_MACROS = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-z])/i
const MAX_EXPANSIONS = 1000
const MAX_OWN_EXPANSIONS = 100
/** Each expansion may be nearly as long as the formula. */
const MAX_EXPANDED_LENGTH = 20_000

const maxExpand = (tex: string) =>
  DEFINES_MACROS.test(tex)
    ? Math.min(MAX_OWN_EXPANSIONS, Math.ceil(MAX_EXPANDED_LENGTH / tex.length))
    : MAX_EXPANSIONS

/** Shared by every text of the page: what stays on screen or comes back is typeset once. */
const renderedMathCache = new Map<string, string>()

export function replaceMathElements(parent: Root | Element): void {
  parent.children.forEach((child: RootContent | ElementContent, index) => {
    if (child.type !== 'element') return
    const math = mathCode(child)
    if (!math) {
      replaceMathElements(child)
      return
    }
    const isDisplay = math !== child || !hasClass(math, INLINE_MATH_CLASS)
    parent.children[index] = renderMath(textContent(math), isDisplay)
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

function textContent(node: ElementContent): string {
  if (node.type === 'text') return node.value
  return node.type === 'element' ? node.children.map(textContent).join('') : ''
}

function renderMath(tex: string, displayMode: boolean): Element {
  const span = (properties: Element['properties'], children: ElementContent[] = []): Element => ({
    type: 'element',
    tagName: 'span',
    properties,
    children,
  })
  const asTex = (title?: string) =>
    span({ className: ['katex-error'], title }, [{ type: 'text', value: tex }])
  try {
    const html = typeset(tex, displayMode)
    return html === null ? asTex() : span({ dataMathHtml: html })
  } catch (error) {
    return asTex(String(error))
  }
}

function typeset(tex: string, displayMode: boolean): string | null {
  const key = `${displayMode}:${tex}`
  const known = renderedMathCache.get(key)
  if (known !== undefined) return known
  if (tex.length > MAX_TEX_LENGTH) return null
  const html = katex.renderToString(tex, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--text-error)',
    strict: 'ignore',
    trust: false,
    maxSize: MAX_SIZE_IN_EM,
    maxExpand: maxExpand(tex),
  })
  if (html.length > MAX_HTML_LENGTH) return null
  if (renderedMathCache.size >= RENDERED_MATH_CACHE_LIMIT) {
    renderedMathCache.delete(renderedMathCache.keys().next().value!)
  }
  renderedMathCache.set(key, html)
  return html
}
