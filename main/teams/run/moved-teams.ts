import { getGuiDataPath } from '../../base/data-dir'
import { readSharedList, updateSharedList } from '../folder/shared-json'

const MAX_NOTED = 500

type Move = [sessionId: string, teamId: string]

const path = () => getGuiDataPath('moved-teams.json')
const isMove = (entry: unknown): entry is Move =>
  Array.isArray(entry) && entry.length === 2 && entry.every((id) => typeof id === 'string')

/**
 * A team's folder bears the session that it was woken in. Notes that the leader now speaks from
 * another, in which its work is looked for later.
 */
export async function noteMovedTeam(sessionId: string, teamId: string): Promise<void> {
  await updateSharedList(path(), (moves) => {
    const others = moves.filter((entry) => isMove(entry) && entry[0] !== sessionId)
    return [...others, [sessionId, teamId]].slice(-MAX_NOTED)
  })
}

/** The team that moved to a session. */
export async function movedTeam(sessionId: string): Promise<string | undefined> {
  const moves = (await readSharedList(path())).filter(isMove)
  return moves.find(([session]) => session === sessionId)?.[1]
}
