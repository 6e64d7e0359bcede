export const MATH_FENCE = '$$'

/** Private characters right after an opening fence: how math that we rewrote is to be shown. */
export const INLINE_MATH_MARK = '\uE000'
export const DISPLAY_MATH_MARK = '\uE001'

export const BLANK_LINE = /\n[ \t]*\n/
const BLOCKQUOTE_CONTINUATION = /\n[ \t]*>/
const UNESCAPED_PERCENT = /(^|[^\\])%/

/** The formula as dollar math on one line, or null when joining its lines would change it. */
export function oneLineMath(
  rawBody: string,
  allowLineBreaks: boolean,
  mark: string,
): string | null {
  const body = rawBody.trim()
  if (!body || body.includes(MATH_FENCE) || body.startsWith('$') || body.endsWith('$')) return null
  if (!body.includes('\n')) return MATH_FENCE + mark + body + MATH_FENCE
  const changesWhenJoined = [BLANK_LINE, BLOCKQUOTE_CONTINUATION, UNESCAPED_PERCENT]
  if (!allowLineBreaks || changesWhenJoined.some((pattern) => pattern.test(body))) return null
  const lines = body.split('\n').map((line) => line.trim())
  return MATH_FENCE + mark + lines.filter(Boolean).join(' ') + MATH_FENCE
}
