import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import type { AppStore } from '../store'

/** The chat's agent as its runtime's record tells it. */
export function agentOfRuntime(
  runtime: SessionRuntimeInfo,
): Pick<
  AppStore,
  | 'activeSessionRuntimeId'
  | 'vellStatus'
  | 'vellStartupPhase'
  | 'vellPid'
  | 'vellEngine'
  | 'vellError'
> {
  return {
    activeSessionRuntimeId: runtime.runtimeId,
    vellStatus: runtime.status,
    vellStartupPhase: runtime.startupPhase ?? null,
    vellPid: runtime.pid,
    vellEngine: runtime.engine ?? 'vell',
    vellError: runtime.error,
  }
}

/** Its agent is starting, even if the record was made a moment before. */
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
