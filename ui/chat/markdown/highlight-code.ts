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

/** The code as markup that can be cut at its line breaks, or undefined for an unknown language. */
export function highlightCodeToHtml(code: string, lang: string): string | undefined {
  if (!highlighter.getLanguage(lang)) return undefined
  const { value } = highlighter.highlight(code, { language: lang, ignoreIllegals: true })
  return closeSpansAtLineBreaks(value)
}

function closeSpansAtLineBreaks(html: string): string {
  const open: string[] = []
  return html.replace(/<span[^>]*>|<\/span>|\n/g, (part) => {
    if (part === '\n') return `${'</span>'.repeat(open.length)}\n${open.join('')}`
    if (part === '</span>') open.pop()
    else open.push(part)
    return part
  })
}
