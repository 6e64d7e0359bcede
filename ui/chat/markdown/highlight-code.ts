import highlighter from 'highlight.js/lib/common'
import dart from 'highlight.js/lib/languages/dart'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import elixir from 'highlight.js/lib/languages/elixir'
import haskell from 'highlight.js/lib/languages/haskell'
import latex from 'highlight.js/lib/languages/latex'
import nginx from 'highlight.js/lib/languages/nginx'
import powershell from 'highlight.js/lib/languages/powershell'
import protobuf from 'highlight.js/lib/languages/protobuf'
import scala from 'highlight.js/lib/languages/scala'

const MORE = { dart, dockerfile, elixir, haskell, latex, nginx, powershell, protobuf, scala }
for (const [name, language] of Object.entries(MORE)) highlighter.registerLanguage(name, language)

/** Nobody reads a packed file by its colours, and the browser takes seconds to lay out such a line. */
const LONG_LINE = /^.{10000}/m
/**
 * Some languages look through all of such a run for the end of a name or a declaration, and again from
 * each of its places: half a minute for what an agent caught in a loop writes. Else only long tables of numbers are like that.
 */
const MAX_RUN_OF_WORDS = 2000
const BETWEEN_RUNS = /[^\w$.\s-]+/

const hasLongRun = (code: string) =>
  code.split(BETWEEN_RUNS).some(({ length }) => length >= MAX_RUN_OF_WORDS)

/**
 * The code as markup that can be cut at its line breaks, or undefined where it stays plain: in an
 * unknown language, with a line of extreme length or with words alone.
 */
export function highlightCodeToHtml(code: string, lang: string): string | undefined {
  if (!highlighter.getLanguage(lang) || LONG_LINE.test(code) || hasLongRun(code)) {
    return undefined
  }
  const { value } = highlighter.highlight(code, { language: lang, ignoreIllegals: true })
  return closeSpansAtLineBreaks(value)
}

/** Below this, code is quick to read as a whole. */
const LONG_CODE = 4000
const GROWTH = 1.25

/**
 * For code that grows line by line: what was coloured stays until there is a quarter more of it, and
 * the lines since then are coloured by themselves.
 */
export function createGrowingHighlighter(): typeof highlightCodeToHtml {
  let known = { code: '', lang: '', html: '' }
  return (code, lang) => {
    const continues = lang === known.lang && code.startsWith(known.code)
    if (continues && known.code.length > LONG_CODE && code.length < known.code.length * GROWTH) {
      const more = highlightCodeToHtml(code.slice(known.code.length), lang)
      return more === undefined ? undefined : known.html + more
    }
    const html = highlightCodeToHtml(code, lang)
    if (html !== undefined) known = { code: wholeLines(code), lang, html: wholeLines(html) }
    return html
  }
}

const wholeLines = (text: string) => text.slice(0, text.lastIndexOf('\n') + 1)

function closeSpansAtLineBreaks(html: string): string {
  const open: string[] = []
  return html.replace(/<span[^>]*>|<\/span>|\n/g, (part) => {
    if (part === '\n') return `${'</span>'.repeat(open.length)}\n${open.join('')}`
    if (part === '</span>') open.pop()
    else open.push(part)
    return part
  })
}
