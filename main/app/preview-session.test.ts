import type { WebContents } from 'electron'
import { expect, test } from 'vitest'
import { Contents } from '../../shell/contents'
import { sessionOf } from '../../shell/session'
import { guardContents } from './preview-session'

test.each([
  ['file:///site/other.html', 'main', false, true],
  ['file:///site/part.html', 'inner', false, true],
  ['data:text/html,part', 'inner', false, true],
  ['https://example.org/', 'main', false, false],
  ['https://example.org/', 'inner', false, false],
  ['https://example.org/', 'inner', true, true],
  ['anyapp://do-harm', 'inner', false, false],
  ['anyapp://do-harm', 'inner', true, false],
  ['anyapp://do-harm', 'main', true, false],
])('a preview goes to %s in its %s frame, trusted %s: %s', (url, frame, isTrusted, goes) => {
  const view = new Contents('webview', sessionOf('preview'))
  guardContents(view as unknown as WebContents, {
    folder: () => '/site',
    isTrusted: () => isTrusted,
  })
  expect(view.allowsNavigation(url, frame === 'main')).toBe(goes)
})
