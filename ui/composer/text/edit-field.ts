import { typeAtCaret } from '../../controls/insert-text'

/** The browser takes seconds to type thousands of lines. */
const MAX_TYPED_LINES = 50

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
  const isTyped =
    document.activeElement === field &&
    text.split('\n').length <= MAX_TYPED_LINES &&
    document.execCommand(text ? 'insertText' : 'delete', false, text)
  if (isTyped) return
  field.setRangeText(text, start, end, 'end')
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

export function showText(field: HTMLTextAreaElement, text: string): void {
  field.value = text
  field.setSelectionRange(text.length, text.length)
}

type Caret = Pick<HTMLTextAreaElement, 'value' | 'selectionStart' | 'selectionEnd'>

export const isOnFirstLine = ({ value, selectionStart }: Caret): boolean =>
  !value.slice(0, selectionStart).includes('\n')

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
