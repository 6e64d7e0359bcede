import type { VellStatus } from '../../../shared/types/agent'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import type { AppStore } from '../store'

/** The store's fields for an agent status that main reported. */
export function agentOfStatus({ status, startupPhase, pid, error, engine }: VellStatus) {
  return {
    vellStatus: status,
    vellStartupPhase: startupPhase ?? null,
    vellPid: pid,
    vellError: error,
    vellEngine: engine ?? 'vell',
  }
}

export const agentOfRuntime = (runtime: SessionRuntimeInfo) => ({
  activeSessionRuntimeId: runtime.runtimeId,
  ...agentOfStatus(runtime),
})

/** A new runtime counts as starting, even if its record was made before the start began. */
export function agentOfNewRuntime(runtime: SessionRuntimeInfo) {
  const agent = agentOfRuntime(runtime)
  return agent.vellStatus === 'stopped' ? { ...agent, vellStatus: 'starting' as const } : agent
}

export function withoutRuntime(
  {
    sessionRuntimes,
    activeSessionRuntimeId,
  }: Pick<AppStore, 'sessionRuntimes' | 'activeSessionRuntimeId'>,
  runtimeId: string,
) {
  const { [runtimeId]: _closed, ...rest } = sessionRuntimes
  return {
    sessionRuntimes: runtimeId in sessionRuntimes ? rest : sessionRuntimes,
    activeSessionRuntimeId: activeSessionRuntimeId === runtimeId ? null : activeSessionRuntimeId,
  }
}
