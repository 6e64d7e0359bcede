import { expect, test } from 'vitest'
import { latestNextSteps, mayBeNextStepsCall, withoutNextStepsCalls } from './next-steps'
import { call, calls, message, result } from './testing'

const step = (name: string, prompt = name) => ({ label: name, prompt })
const suggest = (...steps: unknown[]) => call('suggest_next_steps', { steps })
const write = (path: string, steps: unknown[]) =>
  call('write', { path, content: JSON.stringify({ steps }) })

test('whole steps with prompts of their own are kept, at most three', () => {
  const long = { label: 'l'.repeat(61), prompt: 'p'.repeat(2001) }
  const given = [
    step(' a '),
    step('again', 'a'),
    step(' ', 'blank'),
    null,
    long,
    step('c'),
    step('d'),
  ]
  expect(latestNextSteps([calls(suggest(...given))])).toEqual([
    step('a'),
    { label: `${'l'.repeat(59)}…`, prompt: 'p'.repeat(2000) },
    step('c'),
  ])
})

test('the latest suggestion that worked since the last prompt counts', () => {
  const old = suggest(step('old'))
  const good = suggest(step('good'))
  const failed = suggest(step('failed'))
  const turn = [calls(good), result(good), calls(failed), result(failed, 'no', true)]
  expect(latestNextSteps([message('user', 'go'), ...turn, calls(suggest())])).toEqual([
    step('good'),
  ])
  expect(latestNextSteps([calls(old), message('user', 'go')])).toEqual([])
  expect(latestNextSteps([calls(write('xd://suggest_next_steps', [step('qor')]))])).toEqual([
    step('qor'),
  ])
})

test('suggestions and their results are not shown, whatever they hold', () => {
  const broken = call('suggest_next_steps', 'no JSON')
  const read = call('read')
  const thoughtful = message('assistant', '', { thinking: 'Hm.', toolCalls: [suggest()] })
  const file = calls(write('notes.md', []))
  const shown = withoutNextStepsCalls([
    calls(broken),
    result(broken),
    thoughtful,
    calls(read, suggest()),
    file,
  ])
  expect(shown).toEqual([
    { ...thoughtful, toolCalls: undefined },
    expect.objectContaining({ toolCalls: [read] }),
    file,
  ])
  const plain = [file]
  expect(withoutNextStepsCalls(plain)).toBe(plain)
})

test.each([
  ['write', '{"path":"xd://sug', true],
  ['write', '{"path": "', false],
  ['write', '{"path":"xd/notes', false],
  ['write', '{"content":"{ \\"steps\\": [', true],
  ['write', '{"content":"text', false],
  ['edit', '{"path":"xd://', false],
  ['suggest_next_steps', '', true],
])('%s with %s so far may be a suggestion: %s', (name, args, expected) => {
  expect(mayBeNextStepsCall({ name, arguments: args })).toBe(expected)
})
