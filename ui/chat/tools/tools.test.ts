import { expect, test } from 'vitest'
import { call } from '../model/testing'
import { formatCallDuration, toolCallStatus } from './call-status'

test.each([
  [{ isExecuting: true, isError: true }, 'running'],
  [{ isError: true, result: 'x' }, 'error'],
  [{ isError: false }, 'done'],
  [{ result: '' }, 'done'],
  [{}, undefined],
])('a call with %j is %s', (changes, status) => {
  expect(toolCallStatus(call('read', {}, changes))).toBe(status)
})

test.each([
  [532, '532ms'],
  [1500, '1.5s'],
  [9999, '10.0s'],
  [12_400, '12s'],
])('%d ms are told as %s', (ms, text) => expect(formatCallDuration(ms)).toBe(text))
