import { expect, test } from 'vitest'
import { openStore } from '../testing'

const dialog = (method: string, more = {}) => ({ type: 'extension_ui_request', method, ...more })

test.each([
  { given: 'no answer', workspaceId: 'w1', returned: 'the plan' },
  { given: 'no password', workspaceId: null, returned: undefined },
  { given: 'an answer', workspaceId: 'w1', returned: undefined },
  { given: 'a dismissal', workspaceId: 'w1', returned: undefined },
])('after $given the message box gets $returned', async ({ given, workspaceId, returned }) => {
  const { get, emit } = await openStore({ 'ui:input-response': () => {} })
  const { keepAnswer } = await import('./unsent-answers')
  emit(dialog('editor', { id: 'plan' }))
  keepAnswer('plan', { text: 'the plan', workspaceId })
  if (given === 'an answer') get().respondExtensionUi('plan', { value: 'the plan' })
  if (given === 'a dismissal') get().dismissExtensionUi()
  await new Promise((resolve) => setImmediate(resolve))
  emit(dialog('cancel', { id: 'late', targetId: 'plan' }))
  expect(get().takeReturnedDraft('w1')?.text).toBe(returned)
})
