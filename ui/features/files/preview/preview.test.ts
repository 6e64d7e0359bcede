/*
 * Checks the address and the kind worked out from a path, each against a table of cases.
 */
import { expect, test } from 'vitest'
import { fileKindOf } from './file-kind'
import { toFileUrl } from './file-url'

// In a path that starts with a slash a backslash belongs to the name and becomes %5C; after a
// drive or a share it separates.
test.each([
  ['/home/u/a b.html', 'file:///home/u/a%20b.html'],
  ['/home/u/50%#?\\.html', 'file:///home/u/50%25%23%3F%5C.html'],
  ['C:\\Users\\u\\é.pdf', 'file:///C:/Users/u/%C3%A9.pdf'],
  ['\\\\server\\share\\a.pdf', 'file://server/share/a.pdf'],
])('%s has the address %s', (path, url) => {
  expect(toFileUrl(path)).toBe(url)
})

// Endings count in either case; 'html' without a dot is only a name.
test.each([
  ['README.MD', 'markdown'],
  ['docs/a.mdx', 'markdown'],
  ['page.HTML', 'html'],
  ['page.htm', 'html'],
  ['doc.pdf', 'pdf'],
  ['html', 'text'],
])('%s is shown as %s', (path, kind) => {
  expect(fileKindOf(path)).toBe(kind)
})
