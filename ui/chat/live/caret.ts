/** The blocks whose last line may hold the end of the text. */
const BLOCKS =
  'div, p, ul, ol, li, blockquote, pre, pre code, table, tbody, tr, td, section, h1, h2, h3, h4, h5, h6'

/** Marks the innermost block at the end of a text, so that the caret stands on its last line. */
export function placeCaret(text: HTMLElement): () => void {
  let end = text
  for (let next = lastBlock(end); next; next = lastBlock(end)) end = next
  end.dataset.caret = ''
  return () => {
    delete end.dataset.caret
  }
}

function lastBlock(element: HTMLElement): HTMLElement | undefined {
  let last = element.lastElementChild
  while (last?.matches('button')) last = last.previousElementSibling
  return last instanceof HTMLElement && last.matches(BLOCKS) ? last : undefined
}
