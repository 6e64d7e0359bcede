import { basename, dirname, resolve } from 'node:path'
import { UntrustedRepositoryError } from './repository-trust'
import { gitValue, lookingGitEnv, runGit } from './run-git'

export interface GitRepositoryInfo {
  /** The main checkout's folder, for its linked worktrees too; of a submodule or a bare repository its own. */
  repoRoot: string
  /** Empty on a branch without commits. */
  head: string
  /** Null when HEAD is detached. */
  branch: string | null
  /** Rows of the porcelain status, to be counted only: the first may lack its leading blank. */
  status: string
}

/** Several submodules keep their git directories side by side, so the folder above tells none apart. */
const rootOf = (commonDir: string) =>
  basename(commonDir) === '.git' ? dirname(commonDir) : commonDir

/** Rejects outside a repository; `isMissingRepositoryError` tells that from other failures. */
export async function inspectGitRepository(cwd: string): Promise<GitRepositoryInfo> {
  const topLevel = await gitValue(['rev-parse', '--show-toplevel'], cwd)
  const commonDir = await gitValue(['rev-parse', '--git-common-dir'], cwd)
  const [head, branch, status] = await Promise.all([
    gitValue(['rev-parse', '--verify', 'HEAD'], cwd).catch(() => ''),
    gitValue(['symbolic-ref', '--quiet', 'HEAD'], cwd).then(
      (ref) => ref.replace(/^refs\/heads\//, ''),
      () => null,
    ),
    runGit(['status', '--porcelain=v1', '--untracked-files=all'], cwd, lookingGitEnv()).catch(
      (error) => {
        // Such a repository may still join a linked task, where the user is asked to trust it.
        if (error instanceof UntrustedRepositoryError) return { stdout: '' }
        throw error
      },
    ),
  ])
  if (!topLevel) throw new Error('Git returned an empty worktree root')
  return {
    repoRoot: rootOf(resolve(cwd, commonDir)),
    head,
    branch,
    status: status.stdout.trim(),
  }
}
