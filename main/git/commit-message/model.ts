import { isRecord } from '../../../shared/values'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { engineKindOf } from '../../extensions/engine-kind'
import { loadAppSettings } from '../../settings/app-settings'
import type { CommitMessageModel } from './generate'

async function sessionModel(manager: VellRpcManager): Promise<CommitMessageModel['selection']> {
  const reply = await manager.sendCommand({ type: 'get_state' }).catch(() => null)
  const model = reply?.success && isRecord(reply.data) ? reply.data.model : null
  if (!isRecord(model)) return null
  const { provider, id } = model
  return typeof provider === 'string' && typeof id === 'string' ? { provider, model: id } : null
}

/** The model of a session, else that of the settings. */
export async function commitMessageModel(
  manager: VellRpcManager | null,
): Promise<CommitMessageModel> {
  if (manager?.getStatus().status === 'running') {
    const selection = await sessionModel(manager)
    if (selection) return { engine: manager.getEngineKind(), selection }
  }
  const { defaultProvider, defaultModel } = await loadAppSettings()
  return {
    engine: await engineKindOf(manager),
    selection:
      defaultProvider && defaultModel ? { provider: defaultProvider, model: defaultModel } : null,
  }
}
