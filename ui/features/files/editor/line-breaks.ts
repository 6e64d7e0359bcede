import { EditorState, type Extension } from '@codemirror/state'

const BYTE_ORDER_MARK = '\uFEFF'

export interface LineBreaks {
  extension: Extension
  /** A text of the file as the editor holds it. */
  docOf(text: string): string
  /** The document as the file holds it. */
  textOf(state: EditorState): string
}

/**
 * Keeps a file's line breaks: the editor would turn them all into line feeds, and a save
 * would change every line of the file. Keeps its byte order mark too, out of the caret's reach.
 */
export function lineBreaksOf(text: string): LineBreaks {
  const feeds = text.split('\n').length - 1
  const returns = text.split('\r').length - 1
  const pairs = text.split('\r\n').length - 1
  const isMixed = returns > 0 && (returns !== pairs || feeds !== pairs)
  const lineBreak = returns > 0 && !isMixed ? '\r\n' : '\n'
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  return {
    // In a mixed file the odd ones stay in the text as visible characters.
    extension: isMixed ? EditorState.lineSeparator.of('\n') : [],
    docOf: (content) => (content.startsWith(mark) ? content.slice(mark.length) : content),
    textOf: ({ doc }) => mark + doc.sliceString(0, doc.length, lineBreak),
  }
}
