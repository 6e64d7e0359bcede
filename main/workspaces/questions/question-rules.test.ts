import { expect, test } from 'vitest'
import { parseAskUserRequest, validateAskUserAnswer } from './question-rules'

const options = (...labels: unknown[]) => labels.map((label) => ({ label }))
const parse = (fields: object) =>
  parseAskUserRequest(
    JSON.stringify({ id: 'q', question: 'Go?', options: options('Yes', 'No'), ...fields }),
  )

test('reads a question within its limits', () => {
  const description = ` ${'d'.repeat(161)}`
  expect(
    parse({
      question: ` ${'q'.repeat(600)} `,
      options: [{ label: 'Yes', description }, null, { label: 'yes' }, { label: 'No' }],
      recommended: ' no ',
      sessionFile: '',
      createdAt: '2026-01-02T03:04:05.000Z',
    }),
  ).toEqual({
    id: 'q',
    question: `${'q'.repeat(499)}…`,
    options: [{ label: 'Yes', description: `${'d'.repeat(159)}…` }, { label: 'No' }],
    multiSelect: false,
    recommended: 'No',
    timeoutSeconds: 60,
    sessionFile: null,
    createdAt: '2026-01-02T03:04:05.000Z',
  })
  expect(parse({ options: options(...'abcdefgh') })?.options).toHaveLength(6)
  const long = 'l'.repeat(70)
  expect(parse({ options: options(long, 'No'), recommended: long })?.recommended).toHaveLength(60)
})

test('long labels that begin alike stay apart, and the agent hears the whole one', () => {
  const long = (end: string) => `${'l'.repeat(70)}${end}`
  const question = parse({ options: options(long('a'), long('b')), recommended: long('b') })!
  const [first, second] = question.options.map(({ label }) => label)
  expect([first?.length, second?.length]).toEqual([60, 60])
  expect(first).not.toBe(second)
  expect(question.recommended).toBe(second)
  expect(validateAskUserAnswer(question, [second], null).selected).toEqual([long('b')])
})

test.each([
  [2.7, 5],
  [1000, 600],
  [30.9, 30],
  ['30', undefined],
])('a time limit of %j seconds becomes %j', (timeoutSeconds, expected) => {
  expect(parse({ timeoutSeconds })?.timeoutSeconds).toBe(expected)
})

test.each([
  { id: '' },
  { question: '  ' },
  { options: options('Yes', 'yes', 7) },
  { options: options(...'abcdefgh'), recommended: 'g' },
])('%j makes a question invalid', (fields) => {
  expect(parse(fields)).toBeNull()
})

test('an answer keeps to the order and the kind of the question', () => {
  const single = parse({})!
  const multiple = parse({ multiSelect: true })!
  const answer = (...args: [unknown, unknown?]) => validateAskUserAnswer(single, args[0], args[1])
  expect(answer(['No', 'Yes'])).toEqual({ selected: ['Yes'], other: null })
  expect(validateAskUserAnswer(multiple, ['No', 'Yes', 'No'], null).selected).toEqual(['Yes', 'No'])
  expect(answer(null, ` ${'x'.repeat(2500)}`).other).toHaveLength(2000)
  expect(() => answer([], '  ')).toThrow('empty-answer')
  expect(() => answer(['yes'])).toThrow('invalid-selection')
})
