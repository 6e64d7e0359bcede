import type { Code } from 'mdast'

const OPENER = /^(`{3,}|~{3,})([\w+#.-]*)\n/
/** The parser reads these in ways of its own. */
const SPECIAL = /[\r\0]/

export interface LeadingCode {
  code: Code
  /** Where the text goes on after it. While it may still grow, there is no such place. */
  end?: number
}

/**
 * The code block that a text begins with, without the parser: it would read the whole of a long file
 * again for each new piece.
 */
export function readLeadingCode(text: string): LeadingCode | undefined {
  const [opener, fence = '', lang = ''] = OPENER.exec(text) ?? []
  if (!opener) return undefined
  const closer = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*$\\n?`, 'm')
  const body = text.slice(opener.length)
  const close = closer.exec(body)
  const value = close ? body.slice(0, close.index) : body
  if (SPECIAL.test(value)) return undefined
  const code: Code = {
    type: 'code',
    lang: lang || null,
    meta: null,
    value: value.replace(/\n$/, ''),
  }
  return close?.[0].endsWith('\n')
    ? { code, end: opener.length + close.index + close[0].length }
    : { code }
}
