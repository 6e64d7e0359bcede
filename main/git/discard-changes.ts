import { mkdir, realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'
import {
  canDiscardGitPatch,
  type GitDiffPaths,
  gitDiffPaths,
  splitGitDiff,
} from '../../shared/git/diff'
import { t } from '../../shared/i18n'
import { appLog } from '../base/app-log'
import { resolveInsideWorkspace } from '../base/confinement'
import { endsWithApp } from '../base/lifetime'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { runOnPaths } from './changed-paths'
import { physicalWorktreeRoot } from './commit-selection'
import { withKeptFiles } from './kept-files'
import { changeWithGit, execGit, type GitCommandError, gitValue } from './run-git'
import { GIT_TIMEOUT_MS, readUnstagedDiff } from './working-changes'

const FILES_AT_ONCE = 16
const GIT_APPLY_REFUSED_EXIT_CODE = 1

function isPlainRepositoryPath(path: string): boolean {
  if (isAbsolute(path)) return false
  return !path.split(/[/\\]/).some((part) => part === '..' || part.toLowerCase() === '.git')
}

const applyReversed = (...options: string[]) => [
  'apply',
  '--reverse',
  ...options,
  // Without it, git refuses the patches of who has set `diff.context` to none.
  '--unidiff-zero',
  '--whitespace=nowarn',
  '-',
]

/** The changes as the page was shown them, each with its bytes, which that text may have lost. */
async function readCurrentPatches(folder: string): Promise<Map<string, Buffer>> {
  const patches = splitGitDiff(await readUnstagedDiff(folder, undefined, 'latin1'))
  return new Map(
    patches.map((patch) => {
      const bytes = Buffer.from(patch, 'latin1')
      return [bytes.toString(), bytes]
    }),
  )
}

/**
 * A new file that is only announced to git (`git add --intent-to-add`), by its patch: of one that git
 * doesn't know we write the patch, without an id of its content.
 */
const isAnnounced = (patch: string, { oldPath, newPath }: GitDiffPaths) =>
  oldPath !== newPath || /^.*\nnew file mode .*\n(?!index 0+\.\.0+\n)/.test(patch)

/** Takes reviewed changes back, all of them or none; what is staged or committed stays. */
export async function discardPatches(folder: string, patches: readonly string[]): Promise<void> {
  const wanted = new Set(patches)
  const current = await readCurrentPatches(folder)
  const isCurrent = wanted.size > 0 && patches.every((patch) => current.has(patch))
  if (!isCurrent || wanted.size !== patches.length) throw new Error(t('diff.discard.stale'))

  const topFolder = await physicalWorktreeRoot(folder)
  const realFolder = await realpath(folder)
  const files = new Set<string>()
  const announced: string[] = []
  for (const patch of patches) {
    const paths = gitDiffPaths(patch)
    if (!paths || !canDiscardGitPatch(patch)) throw new Error(t('diff.discard.unsupported'))
    if (isAnnounced(patch, paths)) announced.push(paths.newPath)
    for (const path of [paths.oldPath, paths.newPath]) {
      if (!isPlainRepositoryPath(path)) throw new Error(t('diff.discard.unsupported'))
      files.add(resolve(topFolder, path))
    }
  }
  await mapWithConcurrency([...files], FILES_AT_ONCE, (file) =>
    resolveInsideWorkspace(folder, relative(realFolder, file), 'write'),
  )

  const input = Buffer.concat(patches.map((patch) => current.get(patch)!))
  try {
    // Git removes the folders that it has emptied, except the one that it runs in.
    await execGit(applyReversed('--check'), realFolder, { input, timeoutMs: GIT_TIMEOUT_MS })
    // Git removes all files before it writes the first one anew: no time limit may end it there.
    const gitDir = await gitValue(['rev-parse', '--absolute-git-dir'], topFolder)
    let refusal: unknown
    const work = withKeptFiles(gitDir, [...files], async () => {
      await changeWithGit(applyReversed(), realFolder, input).catch((error) => {
        // Before it touched any: a file was written just now, which putting back would undo.
        if ((error as GitCommandError).exitCode !== GIT_APPLY_REFUSED_EXIT_CODE) throw error
        refusal = error
      })
    })
    // Should it fail, the files are still to be put back.
    const ended = endsWithApp('discard', () => work.catch(() => {}))
    await work.finally(ended)
    // Before 2.35 it removed that one too.
    await mkdir(realFolder, { recursive: true })
    if (refusal) throw refusal
  } catch (cause) {
    throw new Error(t('diff.discard.failed'), { cause })
  }
  // Else they would count as deleted, which nobody could commit or take back.
  if (announced.length > 0) {
    const forget = ['rm', '--cached', '--force', '--quiet', '--ignore-unmatch']
    await runOnPaths(forget, topFolder, announced).catch((error) => {
      appLog.warn('git', 'Discarded new files stayed announced', error)
    })
  }
}
