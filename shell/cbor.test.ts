import { expect, test } from 'vitest'
import { decode, encode, messageLength } from './cbor'

test.each([
  {},
  { id: 7, method: 'Page.enable', params: { on: true, off: false, none: null } },
  { numbers: [0, 23, 24, 255, 65_536, 2_147_483_647, -1, -25, 1.5, 2 ** 40, -(2 ** 31)] },
  { texts: ['', 'plain', 'слово', '🎉 mixed', 'x'.repeat(70_000), 'é'.repeat(300)] },
  { nested: [[], [{ a: [{}] }]] },
])('%o comes back as it went', (message) => {
  const bytes = encode(message)
  expect(messageLength(bytes)).toBe(bytes.length)
  expect(decode(bytes)).toEqual(message)
})

test('bytes are text in base64 to whoever reads them, and what is undefined stays away', () => {
  const body = Buffer.from([0, 255, 10])
  expect(decode(encode({ body, left: undefined }))).toEqual({ body: body.toString('base64') })
})
