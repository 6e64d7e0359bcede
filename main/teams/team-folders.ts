import { isAbsolute, join } from 'node:path'
import type { TeamSettings } from '../../shared/types/teams'
import { getVellAgentDir } from '../agent/agent-home'

function folderBelow(parent: string, setting: string | undefined, usual: string): string {
  const folder = setting?.trim() || usual
  return isAbsolute(folder) ? folder : join(parent, folder)
}

/** Where team folders, roles and squads live; a relative setting counts from the agent's home. */
export const resolveTeamsRoot = ({ rootDir }: TeamSettings): string =>
  folderBelow(getVellAgentDir(), rootDir, 'teams')

export const resolveHooksDir = ({ hooksDir }: TeamSettings, teamsRoot: string): string =>
  folderBelow(teamsRoot, hooksDir, '_hooks')

export const resolveStylesDir = (teamsRoot: string): string => join(teamsRoot, '_styles')

/** A session's team folder is named by its id, which comes from the agent: plain names only. */
export const sessionTeamDir = (teamsRoot: string, sessionId: string): string | null =>
  /^[\w-][\w.-]*$/.test(sessionId) && !sessionId.startsWith('_') ? join(teamsRoot, sessionId) : null
