import { editorAround, tellEditor } from './editor-clipboard'
import { forgetUndo } from './field-undo'
import { makeRoomFor } from './long-lines'

const MAX_TYPED_LINES = 20

/** Types text at the caret, so that undo takes it back; false for what the browser is too slow for. */
export function typeAtCaret(text: string): boolean {
  makeRoomFor(text, document.activeElement)
  // Its time grows with the square of the lines: two hundred take a second.
  if (text.split('\n', MAX_TYPED_LINES + 1).length > MAX_TYPED_LINES) return false
  return document.execCommand(text ? 'insertText' : 'delete', false, text)
}

/** For what the browser is too slow to type; the field's owner hears of it as of any typing. */
export function putAtCaret(field: HTMLTextAreaElement, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  forgetUndo(field)
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }))
}

/** Puts text where the caret is; the field's owner hears of it as of any typing. */
export function insertAtCaret(text: string): void {
  const field = document.activeElement
  const editor = editorAround(field)
  if (editor) {
    tellEditor(editor, 'paste', text)
    return
  }
  if (typeAtCaret(text)) return
  if (!(field instanceof HTMLTextAreaElement)) {
    document.execCommand('insertText', false, text)
  } else if (!field.readOnly && !field.disabled) {
    putAtCaret(field, text)
  }
}
