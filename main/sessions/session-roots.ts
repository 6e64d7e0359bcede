import { realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import type { AgentEngineKind, VellStartOptions } from '../../shared/types/agent'
import { getQorAgentDir, getVellAgentDir } from '../agent/agent-home'
import { isPathWithin } from '../base/confinement'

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

/** With links resolved, as far as there is something. */
function realPlace(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(realPlace(parent), basename(path))
  }
}

/** A root may be a link itself, but what lies in it must not lead out. */
export const isWithinSessionRoots = (path: string): boolean =>
  engineForSessionPath(path) !== undefined &&
  getSessionRoots().some((root) => isPathWithin(realPlace(resolve(path)), realPlace(root)))

/** The agent that wrote the session which these start options reopen or fork. */
export function engineForBoundSession(
  options: Pick<VellStartOptions, 'sessionPath' | 'forkSessionPath'>,
): AgentEngineKind | undefined {
  const path = options.forkSessionPath || options.sessionPath
  return path ? engineForSessionPath(path) : undefined
}
