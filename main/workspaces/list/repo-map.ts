import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { LinkedTaskWorkspace } from '../../../shared/types/workspace'
import { getGuiDataPath } from '../../base/data-dir'
import { writeStoreFile } from '../../base/store-file'

const REPO_MAP_VERSION = 1
const REPO_MAPS_DIR = 'repo-maps'
export const REPO_MAP_ENV = 'VELL_DESKTOP_REPO_MAP_PATH'
export const REPO_SET_EXTENSION_FILE = 'vell-desktop-repo-set.ts'

const repoMapPath = (workspaceId: string): string =>
  join(getGuiDataPath(REPO_MAPS_DIR), `${workspaceId}.json`)

/** Tells a linked task's agent where each repository is, and whether the user trusts it. */
export async function writeRepoMap(
  { id, linkedTask }: LinkedTaskWorkspace,
  isTrusted: (folder: string) => boolean,
): Promise<string> {
  const path = repoMapPath(id)
  const map = {
    version: REPO_MAP_VERSION,
    setName: linkedTask.setName,
    mode: linkedTask.mode,
    repos: linkedTask.repos.map(({ name, role, workPath, branch }) => ({
      name,
      role,
      workPath,
      branch,
      trusted: isTrusted(workPath),
    })),
  }
  await writeStoreFile(path, JSON.stringify(map, null, 2))
  return path
}

export const deleteRepoMap = (workspaceId: string): Promise<void> =>
  rm(repoMapPath(workspaceId), { force: true })
