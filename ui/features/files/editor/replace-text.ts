import { isolateHistory } from '@codemirror/commands'
import { type Text, Transaction } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { setGitLineMarkers } from './git-gutter'
import { textChanges } from './text-changes'

/** What is read stays in its place, also when lines come in above, and so does the caret. */
export function replaceText(view: EditorView, text: Text, canUndo: boolean): void {
  const changes = view.state.changes(textChanges(view.state.doc.toString(), text.toString()))
  view.dispatch({
    changes,
    // The marks are set anew right after: to move thousands along would stop the page for seconds.
    effects: [view.scrollSnapshot().map(changes)!, setGitLineMarkers.of([])],
    // A step of its own: joined to the words typed just before, the two would cancel out.
    annotations: [Transaction.addToHistory.of(canUndo), isolateHistory.of('full')],
  })
}
