import { type ChangedPaths, parsePorcelainZ } from '../../shared/git-status'
import { lookingGitEnv, runGit } from './run-git'

export async function listChangedPaths(cwd: string): Promise<ChangedPaths> {
  const args = ['status', '--porcelain=v1', '-z', '--untracked-files=all']
  return parsePorcelainZ((await runGit(args, cwd, lookingGitEnv())).stdout)
}
