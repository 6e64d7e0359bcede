import { join } from 'node:path'
import type { AgentEngineKind, VellStartOptions } from '../../shared/types/agent'
import { getQorAgentDir, getVellAgentDir } from '../agent/agent-home'
import { isPathWithin } from '../base/confinement'
import { resolveRealPath } from '../base/real-path'

export const getSessionsRoot = (): string => join(getVellAgentDir(), 'sessions')
export const getQorSessionsRoot = (): string => join(getQorAgentDir(), 'sessions')

/** The Vell root first; one entry when both agents share a home. */
export function getSessionRoots(): string[] {
  return [...new Set([getSessionsRoot(), getQorSessionsRoot()])]
}

export function engineForSessionPath(path: string): AgentEngineKind | undefined {
  if (isPathWithin(path, getSessionsRoot())) return 'vell'
  if (isPathWithin(path, getQorSessionsRoot())) return 'qor'
  return undefined
}

/** A root may be a link itself, but what lies in it must not lead out. */
export function isWithinSessionRoots(path: string): boolean {
  const real = resolveRealPath(path)
  if (real === null || engineForSessionPath(path) === undefined) return false
  return getSessionRoots().some((root) => isPathWithin(real, resolveRealPath(root) ?? root))
}

/** The agent that wrote the session which these start options reopen or fork. */
export function engineForBoundSession(
  options: Pick<VellStartOptions, 'sessionPath' | 'forkSessionPath'>,
): AgentEngineKind | undefined {
  const path = options.forkSessionPath || options.sessionPath
  return path ? engineForSessionPath(path) : undefined
}
