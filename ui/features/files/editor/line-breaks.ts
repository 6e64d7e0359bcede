import { EditorState, type Extension } from '@codemirror/state'

export interface LineBreaks {
  extension: Extension
  /** The document as the file holds it. */
  textOf(state: EditorState): string
}

/**
 * Keeps a file's line breaks: the editor would turn them all into line feeds, and a save
 * would change every line of the file.
 */
export function lineBreaksOf(text: string): LineBreaks {
  const feeds = text.split('\n').length - 1
  const returns = text.split('\r').length - 1
  const pairs = text.split('\r\n').length - 1
  const isMixed = returns > 0 && (returns !== pairs || feeds !== pairs)
  const lineBreak = returns > 0 && !isMixed ? '\r\n' : '\n'
  return {
    // In a mixed file the odd ones stay in the text as visible characters.
    extension: isMixed ? EditorState.lineSeparator.of('\n') : [],
    textOf: ({ doc }) => doc.sliceString(0, doc.length, lineBreak),
  }
}
