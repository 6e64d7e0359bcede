import type { AppStore } from '../store'

/** By runtime: the user's last stop, until its agent has answered. */
const stops = new Map<string | null, Promise<void>>()

export async function noteStop(
  { activeSessionRuntimeId: runtimeId }: AppStore,
  stop: Promise<void>,
): Promise<void> {
  stops.set(runtimeId, stop)
  await stop
  if (stops.get(runtimeId) === stop) stops.delete(runtimeId)
}

/** The stop of the shown turn. Until it is over, whatever steers that turn is lost with it. */
export const stopUnderWay = ({
  isStreaming,
  activeSessionRuntimeId,
}: AppStore): Promise<void> | undefined =>
  isStreaming ? stops.get(activeSessionRuntimeId) : undefined
