import { mkdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { type InTurn, inTurn } from '../../../shared/in-turn'
import { pathsEqual } from '../../../shared/paths'
import { messageOf } from '../../../shared/values'
import { exists } from '../../base/exists'
import { UntrustedRepositoryError } from '../../git/repository-trust'
import { changeWithGit, gitValue } from '../../git/run-git'
import { createGitWorktree, listGitWorktrees } from '../../git/worktrees'
import { sanitizeName } from '../folder/places'

const TEAM_PART_LENGTH = 12

/** Git goes on with the worktree of a team that was called off. The next one waits for it. */
const turns = new Map<string, InTurn>()

function turnFor(teamDir: string, agentName: string): InTurn {
  const place = join(teamDir, agentName)
  const turn = turns.get(place) ?? inTurn()
  turns.set(place, turn)
  return turn
}

async function openWorktree(base: string, teamDir: string, teamId: string, agentName: string) {
  const root = await gitValue(['rev-parse', '--show-toplevel'], base)
  if (!root) throw new Error('not a git repository')
  const agentPart = sanitizeName(agentName)
  const branch = `vell-teams/${sanitizeName(teamId).slice(0, TEAM_PART_LENGTH) || 'team'}/${agentPart}`
  const parent = join(teamDir, 'worktrees')
  const folder = join(parent, agentPart)
  await mkdir(parent, { recursive: true })
  const own = await realpath(folder).catch(async () => join(await realpath(parent), agentPart))
  const worktrees = await listGitWorktrees(root)
  const entry = worktrees.find(({ path }) => pathsEqual(path, own) || pathsEqual(path, folder))
  if (await exists(folder)) {
    if (entry) return folder
    throw new Error(`${folder} belongs to another repository`)
  }
  // Git still lists a folder that was removed by hand. `worktree prune` would also destroy the
  // index and HEAD of every worktree that the user has moved.
  if (entry) await changeWithGit(['worktree', 'remove', entry.path], root)
  const hasBranch = await gitValue(['rev-parse', '--verify', `refs/heads/${branch}`], root).then(
    () => true,
    () => false,
  )
  if (hasBranch) await changeWithGit(['worktree', 'add', folder, branch], root)
  else await createGitWorktree({ sourceCwd: root, targetPath: folder, branch })
  return folder
}

/**
 * A checkout of the teammate's own, kept from run to run; else it shares the team's folder. A want of
 * trust is a failure: the user can end it, and meant their own checkout to be left alone.
 */
export async function ensureTeamWorktree(
  base: string,
  teamDir: string,
  teamId: string,
  agentName: string,
): Promise<{ cwd: string; fallback: false } | { cwd: string; fallback: true; detail: string }> {
  try {
    const open = () => openWorktree(base, teamDir, teamId, agentName)
    return { cwd: await turnFor(teamDir, agentName)(open), fallback: false }
  } catch (error) {
    if (error instanceof UntrustedRepositoryError) throw error
    return { cwd: base, fallback: true, detail: messageOf(error) }
  }
}
