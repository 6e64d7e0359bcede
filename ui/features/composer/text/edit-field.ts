import { forgetUndo } from '../../../controls/field-undo'
import { putAtCaret, typeAtCaret } from '../../../controls/insert-text'
import { wrapFor } from '../../../controls/long-lines'

/** Puts text where the user could have typed it, the caret after it. Undo takes back what isn't long. */
export function typeText(
  field: HTMLTextAreaElement,
  text: string,
  start = field.selectionStart,
  end = field.selectionEnd,
): void {
  field.focus()
  field.setSelectionRange(start, end)
  if (start === end && text === '') return
  if (document.activeElement === field && typeAtCaret(text)) return
  putAtCaret(field, text)
}

export function showText(field: HTMLTextAreaElement, text: string): void {
  field.wrap = wrapFor(text)
  field.value = text
  field.setSelectionRange(text.length, text.length)
  forgetUndo(field)
}

type Caret = Pick<HTMLTextAreaElement, 'value' | 'selectionStart' | 'selectionEnd'>

export const isOnFirstLine = ({ value, selectionStart }: Caret): boolean =>
  !value.slice(0, selectionStart).includes('\n')

/** A long line takes several rows, and the arrow keys lead through them. */
export function isOnFirstRow(field: HTMLTextAreaElement): boolean {
  // Further down the caret stays alone: moved, it would forget its column.
  if (!isOnFirstLine(field)) return false
  const caret = field.selectionStart
  const selection = getSelection()
  selection?.modify('move', 'backward', 'lineboundary')
  const rowStart = field.selectionStart
  // A row's end and the next one's start are one place in the text: so the caret stays in its row.
  selection?.modify('move', 'forward', 'lineboundary')
  if (field.selectionStart !== caret) field.setSelectionRange(caret, caret)
  return rowStart === 0
}

export const isOnLastLine = ({ value, selectionEnd }: Caret): boolean =>
  !value.slice(selectionEnd).includes('\n')

export interface Mention {
  /** Where the "@" stands. */
  start: number
  query: string
}

/** The "@" word that ends at the caret. */
export function detectMention({ value, selectionStart, selectionEnd }: Caret): Mention | null {
  if (selectionStart !== selectionEnd) return null
  const match = /(?:^|\s)@([^\s@]*)$/.exec(value.slice(0, selectionStart))
  const query = match?.[1]
  return query === undefined ? null : { start: selectionStart - query.length - 1, query }
}
