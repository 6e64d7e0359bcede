import { expect, test } from 'vitest'
import { groupToolMessages } from './group-messages'
import { modelOfTurn, repeatsModel } from './model-heads'
import { call, message } from './testing'

const asks = () => message('user', 'Go')
const says = (model: string) => message('assistant', 'Text', { model })
const thinks = () => message('assistant', '', { thinking: 'Hm', model: 'a' })
const works = () =>
  message('assistant', '', { model: 'a', toolCalls: [call('read'), call('read')] })

test.each([
  ['once a turn', [asks(), says('a'), says('a'), asks(), says('a')], [0, 0, 1, 0, 0]],
  ['again when it changes', [asks(), says('a'), says('b'), says('b')], [0, 0, 0, 1]],
  ['above a group of tools', [asks(), works(), says('a'), works()], [0, 0, 1, 1]],
  ['below hidden thinking', [asks(), thinks(), says('a')], [0, 0, 0], false],
  ['above thinking that is shown', [asks(), thinks(), says('a')], [0, 0, 1]],
])('a model is named %s', (_, messages, repeated, isThinkingOn = true) => {
  const items = groupToolMessages(messages, (key) => key)
  expect(repeatsModel(items, isThinkingOn).map(Number)).toEqual(repeated)
})

test('what streams goes on under the model of its own turn', () => {
  expect(modelOfTurn([asks(), says('a'), thinks()], false)).toMatchObject({ model: 'a' })
  expect(modelOfTurn([says('a'), asks()], false)).toBeUndefined()
})
