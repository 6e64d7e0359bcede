import { expect, test } from 'vitest'
import {
  HTML_PREVIEW_PARTITION as HTML,
  isBlockedPreviewRequest,
  PDF_PREVIEW_PARTITION as PDF,
  previewPreferences,
} from './preview-rules'

test.each([
  [HTML, 'file:///a/page.html', false],
  [HTML, 'file://share/a/page.html', true],
  [HTML, 'https://example.org/track.png', true],
  [HTML, 'ws://localhost:1', true],
  [HTML, 'nonsense', true],
  [PDF, 'file:///a/My%20Book.PDF', false],
  [PDF, 'file:///a/%E0%A4%A.pdf', true],
  [PDF, 'file:///a/page.html', true],
  [PDF, 'chrome://resources/js/cr.js', false],
  [PDF, 'chrome://settings/', true],
  [PDF, 'https://example.org/a.pdf', true],
])('an untrusted preview in %s asks for %s: blocked %s', (partition, address, blocked) => {
  expect(isBlockedPreviewRequest(partition, address, false)).toBe(blocked)
  expect(isBlockedPreviewRequest(partition, address, true)).toBe(false)
})

test.each([
  ['file:///a/page.html', HTML, false, { javascript: false, plugins: false }],
  ['file:///a/page.html', HTML, true, { javascript: true, plugins: false }],
  ['file:///a/book.pdf', PDF, false, { javascript: true, plugins: true }],
  ['file:///a/book.pdf', HTML, false, { javascript: false, plugins: false }],
  ['file:///a/page.html', PDF, false, { javascript: false, plugins: false }],
])('%s in %s, trusted %s, runs with %o', (src, partition, trusted, expected) => {
  expect(previewPreferences({ src, partition }, trusted)).toMatchObject({
    ...expected,
    nodeIntegration: false,
    sandbox: true,
  })
})

test.each(['https://example.org/', 'file://share/a.html', 'javascript:alert(1)', undefined])(
  'no preview of %s, not even of a trusted workspace',
  (src) => expect(previewPreferences({ src, partition: HTML }, true)).toBeNull(),
)
