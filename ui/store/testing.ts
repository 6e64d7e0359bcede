import { onTestFinished, vi } from 'vitest'
import type { AgentEvent, AgentMessage, AgentRpcResponse } from '../../shared/types/agent'
import type { FolderWorkspace, SessionRuntimeInfo } from '../../shared/types/workspace'
import { type Answers, createFakeBridge, type FakeBridge } from '../../test/fake-bridge'
import type { AppStore } from './store'

export const WORKSPACE: FolderWorkspace = {
  id: 'w1',
  name: 'project',
  path: '/project',
  kind: 'folder',
  createdAt: 1,
  lastActiveAt: 1,
  color: 'blue',
}

/** What a started agent reports. */
export const RUNNING = {
  status: 'running',
  pid: 1,
  error: null,
  engine: 'vell',
  startupPhase: null,
} as const

export function runtime(
  runtimeId: string,
  changes: Partial<SessionRuntimeInfo> = {},
): SessionRuntimeInfo {
  return {
    runtimeId,
    workspaceId: WORKSPACE.id,
    sessionPath: sessionFile(runtimeId),
    sessionId: null,
    status: 'running',
    pid: 7,
    error: null,
    engine: 'vell',
    startupPhase: null,
    activity: null,
    active: true,
    ...changes,
  }
}

export const sessionFile = (name: string): string => `/sessions/${name}.jsonl`

export function reply<Data>(data?: Data, changes = {}): AgentRpcResponse<Data> {
  return { type: 'response', id: '1', success: true, data, ...changes }
}

export const refusal = (error: string): AgentRpcResponse => reply({}, { success: false, error })

export const assistant = (text: string, changes: AgentMessage = {}): AgentMessage => ({
  role: 'assistant',
  content: [{ type: 'text', text }],
  timestamp: 1_700_000_000_000,
  ...changes,
})

/** An answer of main that waits, once it has been asked for, until the second function is called. */
export function held<Value>(value: Value): [answer: () => Promise<Value>, release: () => void] {
  let release = () => {}
  const answer = () =>
    new Promise<Value>((resolve) => {
      release = () => resolve(value)
    })
  return [answer, () => release()]
}

export interface OpenStore {
  bridge: FakeBridge
  get: () => AppStore
  set: (state: Partial<AppStore>) => void
  emit: (...events: AgentEvent[]) => void
  contents: () => string[]
  /** Lets everything run that waits for answers, but for no timer. */
  settle: () => Promise<void>
}

/**
 * A page of its own with the workspace above; its session "a" is shown, its agent runs and does
 * nothing. `histories` holds what each session's agent has in store.
 */
export async function openStore(answers: Answers = {}): Promise<OpenStore> {
  vi.resetModules()
  endTimersWithTest()
  const runtimes = new Map([['a', runtime('a')]])
  let active = 'a'
  const shown = () => runtimes.get(active)
  const bridge = createFakeBridge({
    'workspace:list': () => [WORKSPACE],
    'workspace:get-active': () => WORKSPACE,
    'session:switch': (path) => {
      active = path.replace(/^.*\/|\.jsonl$/g, '')
      const info = runtime(active)
      runtimes.set(active, info)
      return info
    },
    'session:get-state': () =>
      reply({ sessionFile: shown()?.sessionPath, sessionId: `id-${active}` }),
    'session:get-stats': () => reply({ totalMessages: 0 }),
    'session:get-messages': () => reply({ messages: [assistant(`history of ${active}`)] }),
    'session:list': () => [],
    'session:has-background-work': () => false,
    'session:get-streaming-text': () => null,
    'subagent:list': () => ({ supported: false, tasks: [] }),
    'ui:pending-flush': () => {},
    'commands:list': () => [],
    'skills:list': () => [],
    'vell:prompt': () => reply({}),
    'vell:steer': () => reply({}),
    ...answers,
  })
  vi.stubGlobal('window', { vellDesktop: bridge.api })
  const { useAppStore } = await import('./index')
  const get = useAppStore.getState
  useAppStore.setState({
    workspaces: [WORKSPACE],
    activeWorkspace: WORKSPACE,
    currentView: 'chat',
    vellStatus: 'running',
    activeSessionRuntimeId: 'a',
    sessionRuntimes: { a: runtime('a') },
    sessionState: { sessionFile: sessionFile('a'), sessionId: 'id-a' },
  })
  return {
    bridge,
    get,
    set: useAppStore.setState,
    emit: (...events) => events.forEach(get().handleVellEvent),
    contents: () => get().messages.map(({ role, content }) => `${role}: ${content}`),
    settle: async () => {
      for (let turn = 0; turn < 20; turn++) await new Promise((resolve) => setImmediate(resolve))
    },
  }
}

/** A refresh that one test's store has planned must not reach the next test's bridge. */
function endTimersWithTest(): void {
  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => {
    for (const { value } of timers.mock.results) clearTimeout(value)
    timers.mockRestore()
  })
}
