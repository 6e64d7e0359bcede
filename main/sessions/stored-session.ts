import { join } from 'node:path'
import { projectFolders, sessionFilePaths, sessionIdOf } from './session-folders'
import { readSessionMetadata } from './session-metadata'
import { getSessionRoots } from './session-roots'

/** Whether any project has a conversation to open under this id, which is the agent's own. */
export async function isStoredSession(vellSessionId: string): Promise<boolean> {
  for (const root of getSessionRoots()) {
    for (const name of await projectFolders(root)) {
      for (const path of await sessionFilePaths(join(root, name))) {
        if (!sessionIdOf(path).endsWith(vellSessionId)) continue
        const { header, contentState } = await readSessionMetadata(path)
        if (header?.id === vellSessionId && contentState !== 'empty') return true
      }
    }
  }
  return false
}
