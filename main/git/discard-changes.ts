import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'
import { canDiscardGitPatch, gitDiffPaths, splitGitDiff } from '../../shared/git-diff'
import { t } from '../../shared/i18n'
import { resolveInsideWorkspace } from '../base/confinement'
import { execGit, gitValue } from './run-git'
import { GIT_OUTPUT_MAX_BUFFER_BYTES, GIT_TIMEOUT_MS, readUnstagedDiff } from './working-changes'

function isPlainRepositoryPath(path: string): boolean {
  if (isAbsolute(path)) return false
  return !path.split(/[/\\]/).some((part) => part === '..' || part.toLowerCase() === '.git')
}

async function applyReversePatch(cwd: string, patch: string, check: boolean): Promise<void> {
  const args = ['apply', '--reverse', ...(check ? ['--check'] : []), '--whitespace=nowarn', '-']
  try {
    await execGit(args, cwd, {
      input: patch,
      timeoutMs: GIT_TIMEOUT_MS,
      maxOutputBytes: GIT_OUTPUT_MAX_BUFFER_BYTES,
    })
  } catch {
    throw new Error(t('diff.discard.failed'))
  }
}

/** Takes reviewed changes back, all of them or none; what is staged or committed stays. */
export async function discardPatches(folder: string, patches: readonly string[]): Promise<void> {
  const wanted = new Set(patches)
  const current = new Set(splitGitDiff(await readUnstagedDiff(folder)))
  const isCurrent = wanted.size > 0 && patches.every((patch) => current.has(patch))
  if (!isCurrent || wanted.size !== patches.length) throw new Error(t('diff.discard.stale'))

  const topFolder = await realpath(await gitValue(['rev-parse', '--show-toplevel'], folder))
  const realFolder = await realpath(folder)
  for (const patch of patches) {
    const paths = gitDiffPaths(patch)
    if (!paths || !canDiscardGitPatch(patch)) throw new Error(t('diff.discard.unsupported'))
    for (const path of [paths.oldPath, paths.newPath]) {
      if (!isPlainRepositoryPath(path)) throw new Error(t('diff.discard.unsupported'))
      const below = relative(realFolder, resolve(topFolder, path))
      await resolveInsideWorkspace(folder, below, 'write')
    }
  }

  const patch = patches.join('')
  await applyReversePatch(topFolder, patch, true)
  await applyReversePatch(topFolder, patch, false)
}
