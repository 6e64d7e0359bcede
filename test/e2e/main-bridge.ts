import { BRIDGE_EVENTS, BRIDGE_GROUPS } from '../../shared/bridge/api'
import type { RequestChannel } from '../../shared/bridge/contract'
import type { Answers, FakeBridge } from '../fake-bridge'
import type { App } from './app'

/** The real main process behind the bridge that a test's own store speaks to. */
export function answersOf({ page }: App): Required<Answers> {
  const methods = Object.entries(BRIDGE_GROUPS).flatMap(([group, channels]) =>
    Object.entries(channels).map(([method, channel]) => [channel, [group, method]] as const),
  )
  const answer =
    ([group, method]: readonly [string, string]) =>
    (...args: unknown[]) =>
      page.evaluate(
        ([groupName, name, values]) => {
          const bridge = window.vellDesktop as unknown as Record<
            string,
            Record<string, CallableFunction>
          >
          return bridge[groupName]![name]!(...values)
        },
        [group, method, args] as const,
      )
  return Object.fromEntries(methods.map(([channel, path]) => [channel, answer(path)])) as Record<
    RequestChannel,
    never
  >
}

/** Hands on what the main process pushes. */
export async function forwardPushes({ page }: App, bridge: FakeBridge): Promise<void> {
  await page.exposeFunction('forwardPush', bridge.push)
  await page.evaluate((events) => {
    const { forwardPush } = window as never as { forwardPush: (...push: unknown[]) => void }
    const subscribe = window.vellDesktop as never as Record<string, (on: CallableFunction) => void>
    for (const [method, channel] of Object.entries(events)) {
      subscribe[method]!((payload: unknown) => forwardPush(channel, payload))
    }
  }, BRIDGE_EVENTS)
}
