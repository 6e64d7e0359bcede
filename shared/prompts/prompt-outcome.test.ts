import { expect, test } from 'vitest'
import {
  isAgentEngineKind,
  promptRanWithoutAgent,
  promptRefusal,
  promptResultRefusal,
  reportsNoAgentRun,
} from './prompt-outcome'

test.each([
  [{ success: false, error: 'busy' }, { reason: 'busy' }],
  [{ success: false }, { reason: '' }],
  [{ success: false, error: { code: 1 } }, { reason: '' }],
  [{ success: true, error: 'ignored' }, null],
  [{}, null],
  [undefined, null],
])('the reply %j refuses the prompt: %j', (reply, expected) => {
  expect(promptRefusal(reply)).toEqual(expected)
})

test('only an explicit false says that no agent ran', () => {
  expect(promptRanWithoutAgent({ success: true, data: { agentInvoked: false } })).toBe(true)
  expect(promptRanWithoutAgent({ success: true, data: {} })).toBe(false)
  expect(reportsNoAgentRun({ success: true, data: { isStreaming: false } })).toBe(true)
  expect(reportsNoAgentRun({ success: true, data: { isStreaming: true } })).toBe(false)
  expect(reportsNoAgentRun({ data: { isStreaming: false } })).toBe(false)
})

test('a prompt result refuses by its status alone', () => {
  expect(promptResultRefusal({ status: 'error', error: { message: 'no key' } })).toEqual({
    reason: 'no key',
  })
  expect(promptResultRefusal({ status: 'error' })).toEqual({ reason: '' })
  expect(promptResultRefusal({ status: 'completed', error: { message: 'x' } })).toBeNull()
})

test.each(['auto', 'Vell', '', null, 1, ['vell']])('%j is no engine', (value) => {
  expect(isAgentEngineKind(value)).toBe(false)
})
