import type { AgentEngineKind } from '../../shared/types/agent'
import { findConfiguredEngineKind } from '../agent/find/cli'
import type { VellRpcManager } from '../agent/run/process-manager'

/** An agent's engine, else the one that the settings lead to. */
export async function engineKindOf(manager: VellRpcManager | null): Promise<AgentEngineKind> {
  // An agent that never ran answers with it too.
  const configured = await findConfiguredEngineKind()
  return manager?.getEngineKind() ?? configured
}
