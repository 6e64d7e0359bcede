import { expect, test } from 'vitest'
import { t } from '../../i18n'
import { groupToolMessages } from './group-messages'
import { prepareChatMessages } from './prepare-messages'
import { call, calls, message, result } from './testing'

const rows = (messages: Parameters<typeof prepareChatMessages>[0], isStreaming = false) =>
  groupToolMessages(prepareChatMessages(messages), t, isStreaming)

test('prose and calls part, and a result follows its call or joins it', () => {
  const read = call('read', { path: 'a.ts' }, { result: 'own' })
  const edit = call('edit', { path: 'b.ts' })
  const answer = message('assistant', 'Text', {
    thinking: 'Hm.',
    stopped: true,
    toolCalls: [read, edit],
  })
  const [prose, tools, row, ...others] = prepareChatMessages([
    answer,
    result(read, 'code'),
    result(edit, 'edited', true),
  ])
  expect(prose).toEqual({
    id: answer.id,
    role: 'assistant',
    content: 'Text',
    thinking: 'Hm.',
    timestamp: 1,
  })
  expect(tools).toMatchObject({ id: `${answer.id}::tools`, content: '', stopped: true })
  expect(tools).not.toHaveProperty('thinking')
  expect(tools?.toolCalls).toMatchObject([
    { result: undefined, isError: false },
    { result: 'edited', isError: true },
  ])
  expect(row).toMatchObject({
    content: 'code',
    toolName: 'read',
    toolFile: 'a.ts',
    toolCallArguments: read.arguments,
  })
  expect(others).toEqual([])
})

test('runs of two calls and more fold, those of the running turn only when it ends', () => {
  const [a, b, c] = [call('read'), call('bash'), call('read')]
  const alone = [calls(a!), result(a!)]
  const run = [calls(b!), result(b!), calls(c!), result(c!)]
  const messages = [...run, message('user', 'go'), ...run, message('assistant', 'Done.'), ...alone]
  const kinds = (isStreaming: boolean) => rows(messages, isStreaming).map(({ kind }) => kind)
  const apart = Array(4).fill('message')
  expect(kinds(true)).toEqual(['toolGroup', 'message', ...apart, 'message', 'message', 'message'])
  expect(kinds(false)).toEqual([
    'toolGroup',
    'message',
    'toolGroup',
    'message',
    'message',
    'message',
  ])
  expect(rows(run, true).map(({ kind }) => kind)).toEqual(apart)
})

test('a group tells what was done to how many things', () => {
  const run = [
    calls(call('read', { path: 'Src//A.ts' }), call('read', { path: 'src/a.ts/' })),
    calls(call('bash'), call('bash'), call('think')),
  ]
  expect(rows(run)).toMatchObject([
    { id: `group-${run[0]!.id}`, title: 'Read a file, ran 2 commands, ran a tool' },
  ])
})

test('rows of unchanged messages stay the very same', () => {
  const [first, second] = [call('read'), call('bash')]
  const messages = [
    message('assistant', 'Text', { toolCalls: [first!] }),
    result(first!),
    message('user', 'next'),
    calls(second!, call('suggest_next_steps')),
  ]
  const before = rows(messages)
  const after = rows([...messages, result(second!), message('assistant', 'More')])
  expect(after.slice(0, 4).every((row, index) => row === before[index])).toBe(true)
  expect(after[4]).not.toBe(before[4])
})
