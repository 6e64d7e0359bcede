import { getGuiDataPath } from '../../base/data-dir'
import { setAsideSync, writeStoreFile } from '../../base/store-file'
import { withFileLock } from '../folder/file-lock'
import { readSharedJson } from '../folder/shared-json'

const MAX_NOTED = 500

type Move = [sessionId: string, teamId: string]

const path = () => getGuiDataPath('moved-teams.json')
const isMove = (entry: unknown): entry is Move =>
  Array.isArray(entry) && entry.length === 2 && entry.every((id) => typeof id === 'string')

/**
 * A team's folder bears the session that it was woken in. Notes that the leader now speaks from
 * another, in which its work is looked for later.
 */
export function noteMovedTeam(sessionId: string, teamId: string): Promise<void> {
  return withFileLock(`${path()}.lock`, async () => {
    const read = await readSharedJson(path())
    if (!Array.isArray(read)) setAsideSync(path())
    const others = (Array.isArray(read) ? read : []).filter(
      (entry) => isMove(entry) && entry[0] !== sessionId,
    )
    const moves = [...others, [sessionId, teamId]].slice(-MAX_NOTED)
    await writeStoreFile(path(), `${JSON.stringify(moves)}\n`)
  })
}

/** The team that moved to a session. */
export async function movedTeam(sessionId: string): Promise<string | undefined> {
  const read = await readSharedJson(path())
  const moves = Array.isArray(read) ? read.filter(isMove) : []
  return moves.find(([session]) => session === sessionId)?.[1]
}
