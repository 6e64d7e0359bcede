/*
 * Checks a table of frame addresses against `isTrustedRendererUrl`, with and without a development
 * server.
 */
import { expect, test } from 'vitest'
import { isTrustedRendererUrl } from './trusted-sender'

const indexFile = '/opt/my app~[1]/dist/ui/index.html'
const page = 'file:///opt/my%20app~[1]/dist/ui/index.html'
const dev = 'http://localhost:5173'

test.each([
  [page, undefined, true],
  ['file:///opt/my%20app%7E%5B1%5D/dist/ui/index.html', undefined, true],
  ['file://share/opt/my%20app~[1]/dist/ui/index.html', undefined, false],
  [`${page}?a=1#b`, undefined, true],
  ['file:///opt/my%20app~[1]/dist/ui/other.html', undefined, false],
  ['http://localhost:5173/', undefined, false],
  ['no address', undefined, false],
  ['', undefined, false],
  [`${dev}/any/path`, dev, true],
  ['http://localhost:5174/', dev, false],
  [page, dev, false],
  [page, 'nonsense', false],
  [page, 'file:///', false],
])('%j with the development server %s: %s', (frameUrl, devServerUrl, trusted) => {
  expect(isTrustedRendererUrl(frameUrl, { indexFile, devServerUrl })).toBe(trusted)
})
