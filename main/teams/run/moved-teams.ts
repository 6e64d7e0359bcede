import { getGuiDataPath } from '../../base/data-dir'
import { exists } from '../../base/exists'
import { readSharedList, updateSharedList } from '../folder/shared-json'
import { sessionTeamDir } from '../team-folders'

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

/**
 * The team of a session, whether or not it has ever run; null for an id that names no folder. One
 * that moved along with a fork may run beside the session that it came from: then it is taken.
 */
export async function teamOfSession(
  teamsRoot: string,
  sessionId: string,
  isTaken = (_teamId: string) => false,
): Promise<{ teamId: string; teamDir: string } | null> {
  const own = sessionTeamDir(teamsRoot, sessionId)
  if (own && (await exists(own))) return { teamId: sessionId, teamDir: own }
  const moves = (await readSharedList(path())).filter(isMove)
  const moved = moves.find(([session]) => session === sessionId)?.[1]
  const teamId = moved === undefined || isTaken(moved) ? sessionId : moved
  const teamDir = sessionTeamDir(teamsRoot, teamId)
  return teamDir ? { teamId, teamDir } : null
}
