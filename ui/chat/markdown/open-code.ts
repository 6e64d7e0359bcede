import type { Code } from 'mdast'

const OPENER = /^(`{3,}|~{3,})([\w+#.-]*)\n/
/** The parser reads these in ways of its own. */
const SPECIAL = /[\r\0]/

/**
 * A text that is nothing but a code block still being written, without the parser: it would read
 * the whole of a long file again for each new piece.
 */
export function readOpenCode(text: string): Code | undefined {
  const [opener, fence = '', lang = ''] = OPENER.exec(text) ?? []
  if (!opener || SPECIAL.test(text)) return undefined
  const body = text.slice(opener.length)
  const closer = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*$`, 'm')
  if (closer.test(body)) return undefined
  return { type: 'code', lang: lang || null, meta: null, value: body.replace(/\n$/, '') }
}
