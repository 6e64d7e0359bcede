import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { TeamSnapshot } from '../../../shared/types/teams'
import { getGuiDataPath } from '../../base/data-dir'
import { writeStoreFile } from '../../base/store-file'
import { TEAM_ROSTER_DIR_NAME } from '../../workspaces/runtimes/agent-environment'
import { rosterFileName } from '../folder/places'

const rosterDir = () => getGuiDataPath(TEAM_ROSTER_DIR_NAME)

const rosterPath = (sessionId: string) => join(rosterDir(), rosterFileName(sessionId))

export const deleteTeamRosterFile = (sessionId: string): Promise<void> =>
  rm(rosterPath(sessionId), { force: true })

/** Tells the leader's agent who runs for it. Without anybody there is no roster. */
export async function writeTeamRoster(sessionId: string, team: TeamSnapshot): Promise<void> {
  const members = team.members
    .filter(({ status }) => status === 'running')
    .map(({ name, roleName }) => ({ name, roleName }))
  if (members.length === 0) return deleteTeamRosterFile(sessionId)
  const { squadId, squadName, teamId, teamDir, style, workspacePath } = team
  const roster = {
    version: 1,
    ...{ squadId, squadName, teamId, teamDir, style, workspacePath },
    updatedAt: new Date().toISOString(),
    members,
  }
  await writeStoreFile(rosterPath(sessionId), `${JSON.stringify(roster, null, 2)}\n`)
}

/** Those of an application that ended before its teams did. */
export async function clearTeamRosterDir(): Promise<void> {
  const entries = await readdir(rosterDir(), { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (entry.isFile()) await rm(join(rosterDir(), entry.name), { force: true })
  }
}
