import { forgetUndo } from '../../../controls/field-undo'
import { wrapFor } from '../../../controls/long-lines'
import { typeText } from './edit-field'

/** Where words stand that came while the focus was elsewhere, and the text with them. */
let late: { value: string; start: number; end: number } | null = null

/** Puts words in beside whatever the user does in the field. Undo takes them back. */
export function insertWords(field: HTMLTextAreaElement, words: string, at: number): void {
  if (document.activeElement === field) {
    typeBeside(field, words, at)
    return
  }
  const start = late?.value === field.value && late.end === at ? late.start : at
  field.setRangeText(words, at, at, field.selectionStart === at ? 'end' : 'preserve')
  field.wrap = wrapFor(field.value)
  forgetUndo(field)
  late = { value: field.value, start, end: at + words.length }
}

/** Undo knows only what was typed into the focused field: such words are typed once it has the focus. */
export function typeLateWords(field: HTMLTextAreaElement): void {
  if (late?.value === field.value) {
    const { value, start, end } = late
    const { selectionStart, selectionEnd, selectionDirection } = field
    field.value = value.slice(0, start) + value.slice(end)
    forgetUndo(field)
    typeText(field, value.slice(start, end), start, start)
    field.setSelectionRange(selectionStart, selectionEnd, selectionDirection)
  }
  late = null
}

function typeBeside(field: HTMLTextAreaElement, words: string, at: number): void {
  const { selectionStart, selectionEnd, selectionDirection, scrollTop } = field
  typeText(field, words, at, at)
  const moved = (place: number) => (place > at ? place + words.length : place)
  if (selectionStart === at) {
    // What is typed next is undone by itself.
    field.setSelectionRange(field.selectionEnd, field.selectionEnd)
  } else {
    field.setSelectionRange(moved(selectionStart), moved(selectionEnd), selectionDirection)
    field.scrollTop = scrollTop
  }
}
