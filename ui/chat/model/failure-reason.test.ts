import { expect, test } from 'vitest'
import { reasonIn } from './failure-reason'

test.each([
  ['402 {"type":"error","error":{"type":"billing","message":"No credit"},"id":"1"}', 'No credit'],
  ['Error: 400 {"error":{"message":"{\\"error\\":{\\"message\\":\\"Too long\\"}}"}}', 'Too long'],
  ['{"error":"overloaded"}', 'overloaded'],
  ['{"message":"  ","detail":"gone"} (tried twice)', 'gone'],
  ['no credit', undefined],
  ['expected { or }', undefined],
  ['{"code":5}', undefined],
])('%s', (failure, reason) => {
  expect(reasonIn(failure)).toBe(reason)
})
