/**
 * The file editor and the list of changes draw only the lines in sight: the browser knows neither
 * the rest of their text nor all that is selected. They do, and answer the clipboard's events.
 */
export const editorAround = (node: Node | null): Element | null =>
  (node instanceof Element ? node : node?.parentElement)?.closest('.cm-content, .diff-scroller') ??
  null

/** The editor that holds the whole of the page's selection. */
export function selectedEditor(): Element | null {
  const selection = window.getSelection()
  return selection?.rangeCount
    ? editorAround(selection.getRangeAt(0).commonAncestorContainer)
    : null
}

/** Answers what the editor gives for the clipboard. */
export function tellEditor(editor: Element, type: 'copy' | 'cut' | 'paste', text = ''): string {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  editor.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))
  return clipboardData.getData('text/plain')
}
