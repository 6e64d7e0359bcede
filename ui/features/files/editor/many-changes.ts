import { ChangeSet } from '@codemirror/state'

const MANY = 50
const applyOneByOne = ChangeSet.prototype.apply

// The editor makes changes one after the other, and copies a line for each in it: thousands in a
// long one, or their undoing, would crash the page. Many are written at once, and stay separate for
// the caret, the marks and the history, which follow each of them.
ChangeSet.prototype.apply = function (doc) {
  let count = 0
  this.iterChanges(() => count++)
  if (count < MANY) return applyOneByOne.call(this, doc)
  const before = doc.toString()
  let insert = ''
  let end = 0
  this.iterChanges((from, to, _newFrom, _newTo, text) => {
    insert += before.slice(end, from) + text.toString()
    end = to
  })
  insert += before.slice(end)
  return ChangeSet.of({ from: 0, to: this.length, insert }, this.length, '\n').apply(doc)
}
