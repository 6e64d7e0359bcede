import { BRIDGE_EVENTS, BRIDGE_GROUPS, type VellDesktop } from '../shared/bridge/api'
import type { MenuAction } from '../shared/bridge/channels'
import type {
  BridgePushes,
  BridgeRequests,
  PushChannel,
  RequestArgs,
  RequestChannel,
  RequestResult,
} from '../shared/bridge/contract'

/** What the main process answers; a channel without an entry fails. */
export type Answers = {
  [C in RequestChannel]?: (...args: RequestArgs<C>) => RequestResult<C> | Promise<RequestResult<C>>
}

export interface FakeBridge {
  api: VellDesktop
  /** May be changed at any time. */
  answers: Answers
  /** Every request, in order. */
  calls: { channel: RequestChannel; args: unknown[] }[]
  callsTo: (channel: RequestChannel) => unknown[][]
  push: <C extends PushChannel>(channel: C, payload: BridgePushes[C]) => void
  chooseMenu: (action: MenuAction) => void
  editorDirty: [dirty: boolean, fileName: string | null | undefined][]
}

/** `window.vellDesktop` without a window: the same methods, answered by the test. */
export function createFakeBridge(answers: Answers = {}): FakeBridge {
  const calls: FakeBridge['calls'] = []
  const listeners = new Map<string, Set<(payload: never) => void>>()
  const editorDirty: FakeBridge['editorDirty'] = []

  const subscribe = (channel: string) => (callback: (payload: never) => void) => {
    // In a set, a callback subscribed twice runs once per push, and the first unsubscribe ends it
    // for both.
    const all = listeners.get(channel) ?? new Set()
    listeners.set(channel, all.add(callback))
    return () => all.delete(callback)
  }
  const request =
    (channel: RequestChannel) =>
    async (...args: unknown[]) => {
      calls.push({ channel, args })
      // Looked up at each call, so an entry changed midway counts from the next request. The call
      // is already recorded, even if no answer exists.
      const answer = answers[channel] as ((...args: unknown[]) => unknown) | undefined
      if (!answer) throw new Error(`The test has no answer for ${channel}`)
      return answer(...args)
    }
  const method = (channel: string) =>
    channel.startsWith('event:') ? subscribe(channel) : request(channel as keyof BridgeRequests)
  const methods = (channels: Record<string, string>) =>
    Object.fromEntries(Object.entries(channels).map(([name, channel]) => [name, method(channel)]))

  const groups = Object.fromEntries(
    Object.entries(BRIDGE_GROUPS).map(([name, channels]) => [name, methods(channels)]),
  )
  Object.assign(groups.system!, { platform: process.platform, getPathForFile: () => '' })
  // Assigned after the groups are built, so this replaces any generated method of that name: its
  // calls land in `editorDirty`, not in `calls`.
  Object.assign(groups.ui!, {
    setEditorDirty: (dirty: boolean, fileName?: string | null) => {
      editorDirty.push([dirty, fileName])
    },
  })

  const push = (channel: string, payload: unknown) => {
    // Without subscribers a push does nothing.
    for (const listener of listeners.get(channel) ?? []) listener(payload as never)
  }
  return {
    api: { ...groups, ...methods(BRIDGE_EVENTS), onMenuAction: subscribe('menu') } as never,
    answers,
    calls,
    callsTo: (channel) => calls.filter((call) => call.channel === channel).map(({ args }) => args),
    push,
    chooseMenu: (action) => push('menu', action),
    editorDirty,
  }
}
