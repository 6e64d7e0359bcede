const FIELDS = 'input, textarea, [contenteditable="true"]'

/** Fields whose steps may lie below those of another. */
const buried = new WeakSet<EventTarget>()
let lastEdited: EventTarget | null = null

/**
 * For a text that nobody typed: the browser would still undo the former one, and put pieces of it
 * into the new. It forgets that one only when the field is moved, if only to where it is.
 */
export function forgetUndo(field: Element): void {
  buried.delete(field)
  if (lastEdited === field) lastEdited = null
  field.parentNode?.moveBefore(field, field.nextSibling)
}

/** The browser has one undo for the whole page: here, only the field that has the keys may change. */
export function keepUndoInField(): void {
  document.addEventListener('input', noteEdit, { capture: true })
  document.addEventListener('beforeinput', undoInField, { capture: true })
  document.addEventListener('drop', takeDrop, { capture: true })
}

function noteEdit({ target }: Event): void {
  if (lastEdited && lastEdited !== target) buried.add(lastEdited)
  lastEdited = target
}

function undoInField(event: InputEvent): void {
  const { inputType, target } = event
  const own = document.activeElement
  if (!inputType.startsWith('history') || !own || (target as Element).contains(own)) return
  event.preventDefault()
  // The file editor has a history of its own.
  const isLeftToUs = own.dispatchEvent(new InputEvent('beforeinput', event))
  if (!isLeftToUs || !buried.has(own)) return
  // A command takes whatever lies on top, and tells nobody before.
  for (const field of document.querySelectorAll(FIELDS)) if (field !== own) forgetUndo(field)
  buried.delete(own)
  document.execCommand(inputType === 'historyUndo' ? 'undo' : 'redo')
}

/**
 * Text dragged from one field to another would be cut out there, and both changes be one step of the
 * first. In a field that already has the keys it is a copy, and a step of its own.
 */
function takeDrop({ target, dataTransfer }: DragEvent): void {
  const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
  if (!isField || target === document.activeElement || target.selectionEnd === null) return
  if (dataTransfer?.types.includes('Files')) return
  target.focus({ preventScroll: true })
  // What is selected would be taken for the dragged text, and cut out.
  target.setSelectionRange(target.selectionEnd, target.selectionEnd)
}
