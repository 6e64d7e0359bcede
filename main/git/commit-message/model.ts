import { isRecord } from '../../../shared/values'
import type { VellRpcManager } from '../../agent/process-manager'
import { activeEngineKind } from '../../extensions/active-engine'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import type { CommitMessageModel } from './generate'

async function sessionModel(manager: VellRpcManager): Promise<CommitMessageModel['selection']> {
  const reply = await manager.sendCommand({ type: 'get_state' })
  const model = reply.success && isRecord(reply.data) ? reply.data.model : null
  if (!isRecord(model)) return null
  const { provider, id } = model
  return typeof provider === 'string' && typeof id === 'string' ? { provider, model: id } : null
}

/** The model of the session in front of the user, else that of the settings. */
export async function commitMessageModel(
  workspaceManager: Pick<WorkspaceManager, 'getActiveVellManager'>,
): Promise<CommitMessageModel> {
  const manager = workspaceManager.getActiveVellManager()
  if (manager?.getStatus().status === 'running') {
    const selection = await sessionModel(manager)
    if (selection) return { engine: manager.getEngineKind(), selection }
  }
  const { defaultProvider, defaultModel } = await loadAppSettings()
  return {
    engine: await activeEngineKind(workspaceManager),
    selection:
      defaultProvider && defaultModel ? { provider: defaultProvider, model: defaultModel } : null,
  }
}
