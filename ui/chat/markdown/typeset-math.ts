import 'katex/dist/katex.min.css'
import katex from 'katex'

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
const renderedMathCache = new Map<string, string | null>()

/** Null for a formula that would hold the page. */
export function typeset(tex: string, displayMode: boolean): string | null {
  const key = `${displayMode}:${tex}`
  const known = renderedMathCache.get(key)
  if (known !== undefined) return known
  if (tex.length > MAX_TEX_LENGTH) return null
  const markup = katex.renderToString(tex, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--text-error)',
    strict: 'ignore',
    trust: false,
    maxSize: MAX_SIZE_IN_EM,
    maxExpand: maxExpand(tex),
  })
  const html = markup.length > MAX_HTML_LENGTH ? null : markup
  if (renderedMathCache.size >= RENDERED_MATH_CACHE_LIMIT) {
    renderedMathCache.delete(renderedMathCache.keys().next().value!)
  }
  renderedMathCache.set(key, html)
  return html
}
