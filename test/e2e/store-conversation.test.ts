import { expect, test } from 'vitest'
import type { AgentScript } from '../../dev/agent/testing'
import { scriptedAgents } from '../../main/agent/testing'
import type { AgentMessagesData, AgentSessionState } from '../../shared/types/agent'
import { openStore } from '../../ui/store/testing'
import { eventually } from '../eventually'

const agent = scriptedAgents()

/** The page's store with a real agent process at the other end. */
async function openConversation(script: AgentScript) {
  const { manager, start, commands } = agent(script)
  const page = await openStore({
    'vell:start': () => start(),
    'vell:prompt': (message, options) =>
      manager.sendCommand({ type: 'prompt', message, ...options }),
    'vell:steer': (message) => manager.sendCommand({ type: 'steer', message }),
    'vell:abort': () => manager.sendCommand({ type: 'abort' }),
    'session:compact': () => manager.sendCommand({ type: 'compact' }),
    'session:get-state': () => manager.sendCommand<AgentSessionState>({ type: 'get_state' }),
    'session:get-stats': () => manager.sendCommand({ type: 'get_session_stats' }),
    'session:get-messages': () => manager.sendCommand<AgentMessagesData>({ type: 'get_messages' }),
    'session:get-streaming-text': () => manager.getStreamingText(),
    'permission-rules:workspace-status': () => ({ hasWorkspaceRules: false }) as never,
  })
  manager.on('event', page.get().handleVellEvent)
  page.set({ vellStatus: 'stopped' })
  return { ...page, commands }
}

const idle = (page: { get: () => { isStreaming: boolean } }) =>
  eventually(() => expect(page.get().isStreaming).toBe(false))

test('a prompt starts the agent, which thinks, uses a tool and answers', async () => {
  const call = { name: 'read', arguments: { path: 'a' }, outcome: { text: 'content of a' } }
  const page = await openConversation({
    on: { prompt: [{ run: [{ think: 'Hm.' }, { say: 'Looking.' }, { call }, { say: 'Done.' }] }] },
  })
  const streamed = new Set<string>()
  const watching = setInterval(() => streamed.add(page.get().streamingContent), 1)
  await page.get().sendPrompt('go')
  await idle(page)
  clearInterval(watching)

  const { messages, timelineEvents } = page.get()
  expect(page.contents()).toEqual([
    'user: go',
    'assistant: Looking.',
    'assistant: ',
    'toolResult: content of a',
    'assistant: Done.',
  ])
  expect(messages[1]).toMatchObject({ thinking: 'Hm.', initiallyShowThinking: true })
  expect(messages[2]?.toolCalls).toMatchObject([{ name: 'read', result: 'content of a' }])
  expect(timelineEvents.filter(({ status }) => status !== 'success')).toEqual([])

  // The agent's own history tells the same, and rows that it confirms stay.
  await page.get().reloadActiveSession()
  const reloaded = page.get().messages
  expect(reloaded[0]).toMatchObject({ id: messages[0]!.id, content: 'go' })
  expect(reloaded.at(-1)).toMatchObject({ id: messages.at(-1)!.id, content: 'Done.' })
})

test('steering, stopping and what is queued', async () => {
  const page = await openConversation({
    on: { prompt: [[{ run: [{ say: 'Working.' }, { wait: 'forever' }] }]] },
  })
  const sent = page.get().sendPrompt('go')
  await eventually(() =>
    expect(page.get().streamingContent + page.contents()).toContain('Working.'),
  )
  await sent
  await page.get().sendPrompt('faster')
  page.get().queuePrompt('w1', 'later', [])
  await page.get().abort()
  await idle(page)
  await page.settle()
  expect(page.commands().map(({ type }) => type)).toEqual(
    expect.arrayContaining(['steer', 'abort']),
  )
  expect(page.contents().filter((line) => line.startsWith('user: '))).toEqual(['user: go'])
  expect(page.get()).toMatchObject({
    returnedDrafts: { w1: { text: 'faster' } },
    sendQueues: { w1: [{ text: 'later', heldAfter: 'stop' }] },
  })
})
