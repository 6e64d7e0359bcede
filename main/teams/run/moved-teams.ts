import { randomUUID } from 'node:crypto'
import { getGuiDataPath } from '../../base/data-dir'
import { readSharedList, updateSharedList } from '../folder/shared-json'
import { sessionTeamDir } from '../team-folders'

const MAX_NOTED = 500

type Move = [sessionId: string, teamId: string]

const path = () => getGuiDataPath('moved-teams.json')
const isMove = (entry: unknown): entry is Move =>
  Array.isArray(entry) && entry.length === 2 && entry.every((id) => typeof id === 'string')

/**
 * A team's folder is named after the session that it was woken in. Notes where a session's team
 * works when that is another folder, as after a fork or a clone.
 */
export async function noteMovedTeam(sessionId: string, teamId: string): Promise<void> {
  await updateSharedList(path(), (moves) => {
    const others = moves.filter((entry) => isMove(entry) && entry[0] !== sessionId)
    return teamId === sessionId ? others : [...others, [sessionId, teamId]].slice(-MAX_NOTED)
  })
}

/** The id of a session's team, whether or not one has ever run. */
export async function teamIdOfSession(sessionId: string): Promise<string> {
  const moves = (await readSharedList(path())).filter(isMove)
  return moves.find(([session]) => session === sessionId)?.[1] ?? sessionId
}

/** The session's last team may be running beside a clone of it. Two in one folder do all twice. */
export const freeTeamId = (sessionId: string, lastId: string, taken: string[]): string =>
  [lastId, sessionId].find((id) => !taken.includes(id)) ?? randomUUID()

/** Null for an id that names no folder. */
export async function teamOfSession(
  teamsRoot: string,
  sessionId: string,
): Promise<{ teamId: string; teamDir: string } | null> {
  const teamId = await teamIdOfSession(sessionId)
  const teamDir = sessionTeamDir(teamsRoot, teamId)
  return teamDir ? { teamId, teamDir } : null
}
