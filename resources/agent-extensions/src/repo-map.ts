import { isRecord } from '../../../shared/values'
import { readJson } from './files'

export interface Repository {
  name: string
  role: 'main' | 'linked'
  workPath: string
  trusted: boolean
}

export const repoMapPath = () => process.env.VELL_DESKTOP_REPO_MAP_PATH

/** The repositories of the agent's linked task at this moment; none outside such a task. */
export function mappedRepositories(): Repository[] {
  const map = readJson(repoMapPath() ?? '')
  if (map?.version !== 1 || !Array.isArray(map.repos)) return []
  return map.repos.filter((repo) => isRecord(repo) && typeof repo.workPath === 'string')
}
