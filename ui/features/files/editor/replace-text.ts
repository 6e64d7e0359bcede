import type { ChangeSpec, Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'

/** What is read stays in its place, also when lines come in above, and so does the caret. */
export function replaceText(view: EditorView, text: Text): void {
  const [before, after] = [view.state.doc.toString(), text.toString()]
  const line = findLandmark(view, before, after)
  const [from, to] = [before.indexOf(line), after.indexOf(line)]
  const changes = view.state.changes([
    changeTo(after.slice(0, to), before.slice(0, from)),
    changeTo(after.slice(to), before.slice(from), from),
  ])
  view.dispatch({ changes, effects: view.scrollSnapshot().map(changes) })
}

/**
 * The first line on the screen that stands once in either text. What changes above it and what
 * changes below are two changes, or all that lies between them would count as new.
 */
function findLandmark(view: EditorView, before: string, after: string): string {
  const isOnce = (line: string, text: string) => text.split(line, 3).length === 2
  const { scrollTop } = view.scrollDOM
  for (const { from, bottom } of view.viewportLineBlocks) {
    const line = view.state.doc.lineAt(from).text
    if (bottom > scrollTop && line && isOnce(line, before) && isOnce(line, after)) return line
  }
  return ''
}

/** Leaves alone what stays the same. */
function changeTo(after: string, before: string, start = 0): ChangeSpec {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from++
  let tail = 0
  while (tail < shorter - from && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  return {
    from: start + from,
    to: start + before.length - tail,
    insert: after.slice(from, after.length - tail),
  }
}
