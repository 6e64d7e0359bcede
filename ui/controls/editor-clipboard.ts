/**
 * The file editor draws only the lines in sight: the browser knows neither the rest of its text nor
 * all that is selected. The editor does, and answers the clipboard's events.
 */
export const editorAround = (node: Node | null): Element | null =>
  (node instanceof Element ? node : node?.parentElement)?.closest('.cm-content') ?? null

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
