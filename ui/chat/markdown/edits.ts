/** Puts `text` in the place of `start` to `end` of a source. */
export interface Edit {
  start: number
  end: number
  text: string
}

/** The edits come in the order of the source and do not overlap. */
export function applyEdits(source: string, edits: readonly Edit[]): string {
  let result = ''
  let from = 0
  for (const { start, end, text } of edits) {
    result += source.slice(from, start) + text
    from = end
  }
  return result + source.slice(from)
}

/** Where a place of the edited text, outside of what was put in, stands in the source. */
export function sourceOffset(offset: number, edits: readonly Edit[]): number {
  let shift = 0
  for (const { start, end, text } of edits) {
    if (start + shift >= offset) break
    shift += text.length - (end - start)
  }
  return offset - shift
}
