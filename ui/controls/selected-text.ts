import './selected-text.css'
import { selectedEditor, tellEditor } from './editor-clipboard'

/** What a formula holds for copying: its source, beside the drawing and the text for screen readers. */
const FORMULA = '.katex'
const SOURCE = 'annotation[encoding="application/x-tex"]'

/** What an empty line of code is drawn as, or a copy would lack it. */
export const EMPTY_LINE = '\n'
/** No character, so no text holds it. */
const NO_TEXT = '\ufdd0'

/** The selected text as it reads, its formulas as their TeX. */
export function getSelectedText(): string {
  const selection = window.getSelection()
  const text = selection?.toString() ?? ''
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return text
  const editor = selectedEditor()
  if (editor) return tellEditor(editor, 'copy')
  const range = selection.getRangeAt(0).cloneRange()
  const ends = [formulaAt(range.startContainer), formulaAt(range.endContainer)]
  if (ends[0]) range.setStartBefore(ends[0])
  if (ends[1]) range.setEndAfter(ends[1])
  const copy = range.cloneContents()
  const formulas = copy.querySelectorAll(FORMULA)
  if (formulas.length === 0) return text
  for (const formula of formulas)
    formula.replaceWith(formula.querySelector(SOURCE)?.textContent ?? '')
  return readOut(copy, range.commonAncestorContainer)
}

const formulaAt = (node: Node) =>
  (node instanceof Element ? node : node.parentElement)?.closest(FORMULA)

/** Only the browser knows which elements begin a line of their own, and only of what it draws. */
function readOut(content: DocumentFragment, place: Node): string {
  const parent = place instanceof Element ? place : place.parentElement
  // Here the browser would count such a line as two.
  for (const line of content.querySelectorAll('span')) {
    if (line.textContent === EMPTY_LINE) line.textContent = NO_TEXT
  }
  const reader = document.createElement('div')
  reader.className = 'selected-text-reader'
  reader.append(content)
  ;(parent ?? document.body).append(reader)
  // biome-ignore lint/performance/useDomNodeTextContent: the text content has no lines
  const text = reader.innerText.replaceAll(NO_TEXT, '')
  reader.remove()
  return text
}

/** A triple click, or a drag a little too far, would also take the buttons that follow a text. */
export function endSelectionWithText(): void {
  const selection = window.getSelection()
  if (!selection || selection.isCollapsed || selectedEditor()) return
  const range = selection.getRangeAt(0)
  // Within a text, and where the marking began, the end is where the user put it.
  if (range.endOffset > 0 || selection.direction === 'backward') return
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT, readText)
  texts.currentNode = range.endContainer
  const last = texts.previousNode() as Text | null
  if (last && range.comparePoint(last, last.length) === 0) range.setEnd(last, last.length)
}

const readText = (node: Node) =>
  (node as Text).data.trim() === '' ||
  node.parentElement?.closest('button, select, .visually-hidden, .katex-mathml')
    ? NodeFilter.FILTER_REJECT
    : NodeFilter.FILTER_ACCEPT

export function copyFormulasAsTex(event: ClipboardEvent): void {
  if (event.defaultPrevented) return
  const isField = event.target instanceof HTMLElement && event.target.matches('input, textarea')
  const text = isField ? '' : getSelectedText()
  if (!text || text === window.getSelection()?.toString()) return
  event.clipboardData?.setData('text/plain', text)
  event.preventDefault()
}
