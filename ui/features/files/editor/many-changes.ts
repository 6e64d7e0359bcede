import { ChangeSet, type Text } from '@codemirror/state'

const applyOneByOne = ChangeSet.prototype.apply

// The editor makes changes one after the other, and copies a line for each in it: thousands in a
// long one, or their undoing, would crash the page. Those in the same line are written at once, and
// stay separate for the caret, the marks and the history, which follow each of them.
ChangeSet.prototype.apply = function (doc) {
  const written: { from: number; to: number; insert: Text | string }[] = []
  let lineEnd = -1
  this.iterChanges((from, to, _newFrom, _newTo, text) => {
    const last = written.at(-1)
    if (last && from <= lineEnd) {
      last.insert = `${last.insert}${doc.sliceString(last.to, from)}${text}`
      last.to = to
    } else {
      written.push({ from, to, insert: text })
    }
    lineEnd = doc.lineAt(to).to
  })
  return applyOneByOne.call(ChangeSet.of(written, this.length, '\n'), doc)
}
