/*
 * Stubs `navigator.gpu` with one adapter at a time and checks what `probeGpu` makes of it.
 */
import { expect, test, vi } from 'vitest'
import { probeGpu } from './gpu'

const features = new Set(['shader-f16'])

test.each([
  ['a card', { features, info: { vendor: 'acme', architecture: 'x1' } }, true, 'acme x1'],
  ['a card without a name', { features, info: { vendor: '' } }, true, null],
  ['a card without half precision', { features: new Set(), info: { vendor: 'acme' } }, false, null],
  ['a software adapter', { features, info: { isFallbackAdapter: true } }, false, null],
  ['one in an older browser', { features, isFallbackAdapter: true }, false, null],
  ['no adapter', null, false, null],
  ['no interface', undefined, false, null],
])('the probe of %s', async (_, adapter, available, name) => {
  // Without the interface, reaching for `requestAdapter` throws, and the probe must turn that into
  // no card. With a null adapter the call itself succeeds.
  const gpu = adapter === undefined ? undefined : { requestAdapter: async () => adapter }
  vi.stubGlobal('navigator', { gpu })
  expect(await probeGpu()).toEqual({ available, name })
})
