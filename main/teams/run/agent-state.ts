import { isRecord } from '../../../shared/values'
import type { VellRpcManager } from '../../agent/run/process-manager'

const textOf = (value: unknown): string | null =>
  typeof value === 'string' && value ? value : null

async function readState(manager: VellRpcManager): Promise<Record<string, unknown>> {
  const reply = await manager.sendCommand({ type: 'get_state' }).catch(() => null)
  return reply?.success && isRecord(reply.data) ? reply.data : {}
}

export interface LeaderState {
  provider: string | null
  modelId: string | null
  thinking: string | null
}

/** What teammates without a choice of their own take over. */
export async function readLeaderState(manager: VellRpcManager): Promise<LeaderState> {
  const { model, thinkingLevel } = await readState(manager)
  const { provider, id } = isRecord(model) ? model : {}
  return { provider: textOf(provider), modelId: textOf(id), thinking: textOf(thinkingLevel) }
}

export const readMemberSessionFile = async (manager: VellRpcManager): Promise<string | null> =>
  textOf((await readState(manager)).sessionFile)
